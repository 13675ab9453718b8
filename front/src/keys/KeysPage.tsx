import { useState } from "react"

import type { EntrySummary } from "../backend"
import { Panel } from "../ui/Panel"
import { AddKey } from "./AddKey"
import { IdentityEditor } from "./IdentityEditor"
import { KeyDetails } from "./KeyDetails"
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
        <Panel title="Add a key" close={close}>
          <AddKey added={(id) => setShown({ kind: "key", id })} />
        </Panel>
      )}
      {shown?.kind === "key" && shown.id && <KeyDetails key={shown.id} id={shown.id} close={close} />}
      {shown?.kind === "identity" && <IdentityEditor key={shown.id} id={shown.id} close={close} />}
    </main>
  )
}
