import { useEffect, useState } from "react"

import type { SeenHostKey } from "../../backend"
import { Group } from "../../ui/Form"
import { ask } from "../../ui/questions"
import { moment, plain } from "../../ui/text"
import { useAction } from "../../ui/useAction"
import { forgetHostKey, hostsWithKeyOf, seenHostKey } from "./hostKeys"
import { namesOf } from "./remove"
import type { Host } from "./store"

/** The host key that was accepted for a host. Shows nothing before the first connection, and once it's forgotten. */
export function HostKeyFacts({ host }: { host: Host }) {
  const [seen, setSeen] = useState<SeenHostKey | null>(null)
  const { run, error } = useAction()
  useEffect(() => void run(async () => setSeen(await seenHostKey(host))), [host.id])
  if (!seen && !error) return null

  const forget = async () => {
    const others = hostsWithKeyOf(host).filter(({ id }) => id !== host.id)
    const shared = others.length ? ` It’s also the key of ${namesOf(others)}, at the same address.` : ""
    const text = `The next connection will treat it as a new host.${shared}`
    if (!(await ask({ title: `Forget the host key of ${host.name}?`, text, yes: "Forget" }))) return
    await forgetHostKey(host)
    setSeen(null)
  }
  return (
    <Group label="Host key">
      <div className="host-key">
        {seen && (
          <>
            <span className="mono">{seen.fingerprint}</span>
            <small>
              {plain(seen.hostKeyType ?? "")}, first seen {moment(seen.firstSeen)}, last{" "}
              {moment(seen.lastSeen)}
            </small>
            {seen.history?.map(({ fingerprint, replacedAt }) => (
              <small key={replacedAt}>
                Until {moment(replacedAt)}: <span className="mono">{fingerprint}</span>
              </small>
            ))}
          </>
        )}
        {error && <p role="alert">{error}</p>}
        <button type="button" onClick={() => run(forget)}>
          Forget…
        </button>
      </div>
    </Group>
  )
}
