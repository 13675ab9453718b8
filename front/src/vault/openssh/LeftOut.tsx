import type { ConfigScan } from "../../backend"
import { plain } from "../../ui/text"

/** The parts of a configuration that can't be imported, with the reasons. */
const leftOutOf = ({ patterns, matches, skipped, keys, warnings }: ConfigScan) => [
  ...patterns.map((line) => ({ line, reason: "It applies to none of the hosts above." })),
  ...matches,
  ...skipped.map(({ name, reason }) => ({ line: `Host ${name}`, reason })),
  ...keys
    .filter(({ exists, refusal }) => !exists || refusal)
    .map(({ path, refusal }) => ({
      line: `IdentityFile ${path}`,
      reason: refusal ?? "No private key found at this path.",
    })),
  ...warnings.map((reason) => ({ line: "", reason })),
]

export function LeftOut({ scan }: { scan: ConfigScan }) {
  const all = leftOutOf(scan)
  if (!all.length) return null
  return (
    <section>
      <h2>Not imported</h2>
      <dl>
        {all.map(({ line, reason }, index) => (
          <div key={index}>
            {line && (
              <dt>
                <code>{plain(line)}</code>
              </dt>
            )}
            <dd className="quiet">{plain(reason, 1000)}</dd>
          </div>
        ))}
      </dl>
    </section>
  )
}
