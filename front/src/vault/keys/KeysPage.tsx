import { useState } from "react"

import type { EntrySummary } from "../../backend"
import { Form } from "../../ui/Form"
import { Panel } from "../../ui/Panel"
import { IdentityEditor } from "./IdentityEditor"
import { KeyDetails } from "./KeyDetails"
import { NewKeyFields } from "./NewKeyFields"
import { blankKey, makeKey } from "./newKey"
import { useKeys } from "./store"
import "../hosts/Hosts.css"
import "./Keys.css"

/** What the panel shows: a key or an identity by its id, or a new one. */
type Shown = { kind: "key" | "identity"; id: string | null } | null

export function KeysPage() {
  const { keys, identities, unreadable } = useKeys()
  const [shown, setShown] = useState<Shown>(null)
  const close = () => setShown(null)

  const list = (kind: "key" | "identity", title: string, entries: ReadonlyMap<string, EntrySummary>) => (
    <>
      <header className="toolbar">
        <h2>{title}</h2>
        <button onClick={() => setShown({ kind, id: null })}>
          {kind === "key" ? "Add key" : "New identity"}
        </button>
      </header>
      <ul>
        {[...entries.values()].map((entry) => (
          <li key={entry.entryId}>
            <button
              className="plain"
              aria-label={entry.label}
              aria-pressed={shown?.id === entry.entryId}
              onClick={() => setShown({ kind, id: entry.entryId })}
            >
              <span>{entry.label}</span>
              <code>{entry.username ?? entry.fingerprint}</code>
              <small>{entry.hasCertificate ? `${entry.keyType}, certificate` : entry.keyType}</small>
            </button>
          </li>
        ))}
      </ul>
    </>
  )

  return (
    <main className="keys">
      <section>
        {unreadable.length > 0 && (
          <p role="alert" className="notice">
            Not everything could be opened: {unreadable[0]}
          </p>
        )}
        {list("key", "Keys", keys)}
        {list("identity", "Identities", identities)}
      </section>
      {shown?.kind === "key" && !shown.id && (
        <AddKey added={(id) => setShown({ kind: "key", id })} close={close} />
      )}
      {shown?.kind === "key" && shown.id && <KeyDetails key={shown.id} id={shown.id} close={close} />}
      {shown?.kind === "identity" && <IdentityEditor key={shown.id} id={shown.id} close={close} />}
    </main>
  )
}

function AddKey({ added, close }: { added: (id: string) => void; close: () => void }) {
  const [key, setKey] = useState(blankKey)
  return (
    <Panel title="Add a key" close={close}>
      <Form submit="Add key" onSubmit={async () => added(await makeKey(key))}>
        <NewKeyFields value={key} change={(change) => setKey((key) => ({ ...key, ...change }))} />
      </Form>
    </Panel>
  )
}
