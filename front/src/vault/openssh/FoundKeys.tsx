import { Field } from "../../ui/Form"
import { State } from "../../ui/State"
import { counted, plain } from "../../ui/text"
import type { FoundKey } from "./plan"

interface FoundKeysProps {
  keys: FoundKey[]
  unticked: ReadonlySet<string>
  toggle: (path: string) => void
  /** By the keys' paths, like the next members. */
  passphrases: Readonly<Record<string, string>>
  type: (path: string, passphrase: string) => void
  /** Why a key couldn't be read. */
  refusals: Readonly<Record<string, string>>
}

/** The keys of the hosts that a configuration names, each with its passphrase if it has one. */
export function FoundKeys({ keys, unticked, toggle, passphrases, type, refusals }: FoundKeysProps) {
  if (!keys.length) return null
  return (
    <section>
      <h2>Keys</h2>
      {keys.map(({ path, name, hosts, known, isDeleted, certificate, encrypted }) => (
        <div key={path} className="key">
          <label className="check" title={path}>
            {known && !certificate ? (
              <State is="done" />
            ) : (
              <input type="checkbox" checked={!unticked.has(path)} onChange={() => toggle(path)} />
            )}
            {plain(name)}
            <span className="quiet">
              {known
                ? certificate
                  ? "new certificate"
                  : "already in vault"
                : isDeleted
                  ? "was deleted"
                  : `for ${hosts.length === 1 ? plain(hosts[0]!) : counted(hosts.length, "host")}`}
            </span>
          </label>
          {encrypted && !known && !unticked.has(path) && (
            <Field label="Passphrase">
              <input
                type="password"
                aria-label={`Passphrase for ${name}`}
                value={passphrases[path] ?? ""}
                onChange={(event) => type(path, event.target.value)}
              />
              {refusals[path] && <p role="alert">{refusals[path]}</p>}
            </Field>
          )}
          {refusals[path] && !encrypted && <p role="alert">{refusals[path]}</p>}
        </div>
      ))}
    </section>
  )
}
