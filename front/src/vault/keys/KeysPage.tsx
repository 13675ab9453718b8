import { useState } from "react"

import type { EntrySummary } from "../../backend"
import { enterPanel } from "../../ui/keyboard"
import { List } from "../../ui/List"
import { Panel } from "../../ui/Panel"
import { PanelInputContext, pagePanel } from "../../ui/pagePanel"
import { plain } from "../../ui/text"
import { useCursor } from "../../ui/useCursor"
import { useDraft } from "../../ui/useDraft"
import { UnreadableEntries } from "../Unreadable"
import { IdentityEditor } from "./IdentityEditor"
import { KeyDetails } from "./KeyDetails"
import { NewKeyFields } from "./NewKeyFields"
import { blankKey, makeKey } from "./newKey"
import { removeIdentity, removeKey } from "./remove"
import { useKeys } from "./store"
import "./Keys.css"

/** What each list contains, which is also its id. */
type Kind = "keys" | "identities"
/** A key or an identity by its id, or a new one. */
interface Shown {
  kind: Kind
  id: string | null
}

const panel = pagePanel<Shown>("Keys")
const { open } = panel

export function KeysPage() {
  const { keys, identities, unreadable, error } = useKeys()
  const { shown, input, close } = panel.use()
  /** The last selected item in each list. */
  const [last, setLast] = useState({ keys: "", identities: "", ...(shown?.id && { [shown.kind]: shown.id }) })
  /** The list that was last used. Only this one shows what is selected. */
  const [inUse, setInUse] = useState(shown?.kind ?? "keys")
  const add = (kind: Kind) => () => open({ kind, id: null })
  const choose = (kind: Kind) => (id: string) => {
    setLast({ ...last, [kind]: id })
    setInUse(kind)
    if (!panel.use.getState().input.loss) open({ kind, id })
  }
  const edit = (kind: Kind) => async (id: string) => {
    if (await open({ kind, id })) enterPanel()
  }
  const added = (id: string) => {
    close()
    choose("keys")(id)
  }
  const closeOf = ({ entryId }: EntrySummary) => shown?.id === entryId && close()

  return (
    <div className="page">
      <div
        className="keys"
        onFocus={({ target }) =>
          setInUse((before) => (target.closest("[role=listbox]")?.id as Kind) ?? before)
        }
      >
        <header className="head">
          <h2>Keys</h2>
          <span className="about">SSH keys and identities for signing in to hosts</span>
          <div className="buttons">
            <button onClick={add("identities")}>New identity</button>
            <button className="main" onClick={add("keys")}>
              New key
            </button>
          </div>
        </header>
        {error && <p role="alert">{error}</p>}
        <UnreadableEntries entries={unreadable} />
        <Entries
          id="keys"
          label="Keys"
          entries={keys}
          last={last.keys}
          isInUse={inUse === "keys"}
          choose={choose("keys")}
          edit={edit("keys")}
          remove={(key) => removeKey(key, () => closeOf(key))}
        />
        <h2 className="list-title">Identities</h2>
        <Entries
          id="identities"
          label="Identities"
          entries={identities}
          last={last.identities}
          isInUse={inUse === "identities"}
          choose={choose("identities")}
          edit={edit("identities")}
          remove={(identity) => removeIdentity(identity, () => closeOf(identity))}
        />
      </div>
      <PanelInputContext key={input.key} value={input}>
        {shown?.kind === "keys" && !shown.id && <AddKey added={added} close={close} />}
        {shown?.kind === "keys" && shown.id && keys.has(shown.id) && (
          <KeyDetails id={shown.id} close={close} />
        )}
        {shown?.kind === "identities" && <IdentityEditor id={shown.id} close={close} />}
      </PanelInputContext>
    </div>
  )
}

interface EntriesProps {
  id: Kind
  label: string
  entries: ReadonlyMap<string, EntrySummary>
  /** The id of the last selected item. */
  last: string
  /** Whether this list was last used. */
  isInUse: boolean
  /** Called with the id of the selected item. The panel shows it unless changes in it would be lost. */
  choose: (id: string) => void
  edit: (id: string) => unknown
  remove: (entry: EntrySummary) => unknown
}

function Entries({ id, label, entries, last, isInUse, choose, edit, remove }: EntriesProps) {
  const rows = [...entries.values()]
  const selected = useCursor(last, rows, ({ entryId }) => entryId)
  const chosen = isInUse ? (selected ?? rows[0]) : undefined
  return (
    <List
      id={id}
      label={label}
      aside={!isInUse}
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
      foot={!rows.length && <p className="quiet none">No {id} yet</p>}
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
