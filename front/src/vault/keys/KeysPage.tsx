import { useState } from "react"

import type { EntrySummary } from "../../backend"
import { enterPanel } from "../../ui/keyboard"
import { List } from "../../ui/List"
import { Panel } from "../../ui/Panel"
import { plain } from "../../ui/text"
import { useDraft } from "../../ui/useDraft"
import { PanelInputContext, usePanel } from "../../ui/usePanel"
import { UnreadableEntries } from "../Unreadable"
import { IdentityEditor } from "./IdentityEditor"
import { KeyDetails } from "./KeyDetails"
import { NewKeyFields } from "./NewKeyFields"
import { blankKey, makeKey } from "./newKey"
import { removeIdentity, removeKey } from "./remove"
import { useKeys } from "./store"
import "./Keys.css"

type Kind = "key" | "identity"
/** A key or an identity by its id, or a new one. */
interface Shown {
  kind: Kind
  id: string | null
}

export function KeysPage() {
  const { keys, identities, unreadable, error } = useKeys()
  const { shown, open, close, input } = usePanel<Shown>()
  /** The last selected item in each list. */
  const [last, setLast] = useState({ key: "", identity: "" })
  const add = (kind: Kind) => () => open({ kind, id: null })
  const choose = (kind: Kind) => (id: string) => {
    setLast({ ...last, [kind]: id })
    if (!input.isChanged) open({ kind, id })
  }
  const edit = (kind: Kind) => async (id: string) => {
    if (await open({ kind, id })) enterPanel()
  }
  const added = (id: string) => {
    close()
    choose("key")(id)
  }
  const closeOf = ({ entryId }: EntrySummary) => shown?.id === entryId && close()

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
          choose={choose("key")}
          edit={edit("key")}
          remove={(key) => removeKey(key, () => closeOf(key))}
        />
        <h2 className="list-title">Identities</h2>
        <Entries
          label="Identities"
          entries={identities}
          last={last.identity}
          aside
          choose={choose("identity")}
          edit={edit("identity")}
          remove={(identity) => removeIdentity(identity, () => closeOf(identity))}
        />
      </div>
      <PanelInputContext value={input}>
        {shown?.kind === "key" && !shown.id && <AddKey added={added} close={close} />}
        {shown?.kind === "key" && shown.id && keys.has(shown.id) && (
          <KeyDetails key={shown.id} id={shown.id} close={close} />
        )}
        {shown?.kind === "identity" && <IdentityEditor key={shown.id} id={shown.id} close={close} />}
      </PanelInputContext>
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
  /** Called with the id of the selected item. The panel shows it unless changes in it would be lost. */
  choose: (id: string) => void
  edit: (id: string) => unknown
  remove: (entry: EntrySummary) => unknown
}

function Entries({ label, entries, last, aside, choose, edit, remove }: EntriesProps) {
  const rows = [...entries.values()]
  const chosen = entries.get(last) ?? rows[0]
  return (
    <List
      id={label.toLowerCase()}
      label={label}
      aside={aside}
      rows={rows}
      keyOf={({ entryId }) => entryId}
      chosen={chosen?.entryId ?? null}
      choose={({ entryId }) => choose(entryId)}
      actions={(entry) => [
        [
          entry && { label: "Edit", keys: "F2", act: () => edit(entry.entryId) },
          entry && { label: "Delete", keys: "Delete", act: () => remove(entry) },
        ],
      ]}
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
      edits
      title="New key"
      close={close}
      main={{ label: "Add", act: async () => added(await makeKey(draft)) }}
    >
      <NewKeyFields value={draft} change={change} />
    </Panel>
  )
}
