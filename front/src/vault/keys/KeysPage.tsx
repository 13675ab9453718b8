import { useState } from "react"

import type { EntrySummary } from "../../backend"
import { useActions } from "../../ui/actions"
import { enterPanel } from "../../ui/keyboard"
import { List } from "../../ui/List"
import { Panel } from "../../ui/Panel"
import { plain } from "../../ui/text"
import { useDraft } from "../../ui/useDraft"
import { UnreadableEntries } from "../Unreadable"
import { IdentityEditor } from "./IdentityEditor"
import { KeyDetails } from "./KeyDetails"
import { NewKeyFields } from "./NewKeyFields"
import { blankKey, makeKey } from "./newKey"
import { removeIdentity, removeKey } from "./remove"
import { useKeys } from "./store"
import "./Keys.css"

type Kind = "key" | "identity"
/** What the panel shows: a key or an identity by its id, or a new one. */
type Shown = { kind: Kind; id: string | null } | null

export function KeysPage() {
  const { keys, identities, unreadable, error } = useKeys()
  const [shown, setShown] = useState<Shown>(null)
  /** The last selected item in each list. */
  const [last, setLast] = useState({ key: "", identity: "" })
  const close = () => setShown(null)
  const add = (kind: Kind) => () => setShown({ kind, id: null })
  const show = (kind: Kind) => (id: string) => {
    setShown({ kind, id })
    setLast({ ...last, [kind]: id })
  }

  return (
    <div className="page">
      <div className="keys">
        <header className="head">
          <h2>Keys</h2>
          <span className="about">SSH keys and identities for signing in to hosts</span>
          <div className="buttons">
            <button onClick={add("identity")}>New identity</button>
            <button className="main" onClick={add("key")}>
              New key
            </button>
          </div>
        </header>
        {error && <p role="alert">{error}</p>}
        <UnreadableEntries entries={unreadable} />
        <Entries
          label="Keys"
          entries={keys}
          last={last.key}
          open={show("key")}
          remove={(key) => removeKey(key, close)}
        />
        <h2 className="list-title">Identities</h2>
        <Entries
          label="Identities"
          entries={identities}
          last={last.identity}
          aside
          open={show("identity")}
          remove={(identity) => removeIdentity(identity, close)}
        />
      </div>
      {shown?.kind === "key" && !shown.id && <AddKey added={show("key")} close={close} />}
      {shown?.kind === "key" && shown.id && keys.has(shown.id) && (
        <KeyDetails key={shown.id} id={shown.id} close={close} />
      )}
      {shown?.kind === "identity" && <IdentityEditor key={shown.id} id={shown.id} close={close} />}
    </div>
  )
}

interface EntriesProps {
  label: string
  entries: ReadonlyMap<string, EntrySummary>
  /** The id of the last selected item. */
  last: string
  /** Whether the other list gets the focus when nothing else has it. */
  aside?: boolean
  open: (id: string) => void
  remove: (entry: EntrySummary) => unknown
}

function Entries({ label, entries, last, aside, open, remove }: EntriesProps) {
  const rows = [...entries.values()]
  const chosen = entries.get(last) ?? rows[0]
  const edit = (id: string) => {
    open(id)
    enterPanel()
  }
  const actions = useActions(() => [
    [
      chosen && { label: "Edit", keys: "F2", act: () => edit(chosen.entryId) },
      chosen && { label: "Delete", keys: "Delete", act: () => remove(chosen) },
    ],
  ])
  return (
    <List
      ref={actions}
      id={label.toLowerCase()}
      label={label}
      aside={aside}
      rows={rows}
      keyOf={({ entryId }) => entryId}
      chosen={chosen?.entryId ?? null}
      choose={({ entryId }) => open(entryId)}
      foot={!rows.length && <p className="quiet none">No {label.toLowerCase()} yet</p>}
    >
      {(entry) => (
        <>
          <span>{plain(entry.label)}</span>
          <small>
            {entry.keyType ?? "identity"}
            {entry.hasCertificate && ", certificate"}
          </small>
          <code>{plain(entry.username ?? entry.fingerprint ?? "")}</code>
        </>
      )}
    </List>
  )
}

function AddKey({ added, close }: { added: (id: string) => void; close: () => void }) {
  const { draft, change } = useDraft(blankKey)
  return (
    <Panel
      title="New key"
      close={close}
      main={{ label: "Add", act: async () => added(await makeKey(draft)) }}
    >
      <NewKeyFields value={draft} change={change} />
    </Panel>
  )
}
