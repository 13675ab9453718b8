import type { FileEntry } from "../../backend"
import { Question } from "../../ui/Question"
import { counted, firstOf } from "../../ui/text"
import { useAnswer } from "../../ui/useAnswer"
import { plainName } from "../../ui/paths"
import { AffectedFiles, type Owner } from "./AffectedFiles"
import { allTo, changeModes, modeOf, noChange, octal, press, shared } from "./modes"

interface PermissionsProps {
  sessionId: string
  entries: readonly FileEntry[]
  owner: Owner
  close: () => void
  done: () => unknown
}

const whose = ["Owner", "Group", "Others"]
const what = ["Read", "Write", "Execute"]

/** Changes the permissions of files on a host. */
export function Permissions({ sessionId, entries, owner, close, done }: PermissionsProps) {
  const [first] = entries
  const before = entries.map(({ permissions }) => modeOf(permissions))
  const [change, setChange] = useAnswer("change", noChange)
  /** What the user has typed, while it isn't a mode. */
  const [typed, setTyped] = useAnswer<string | null>("typed", null)
  const { all, any } = shared(before, change)
  const withSetId = entries.filter(({ hasSetId }) => hasSetId).map(({ name }) => name)
  const was = shared(before)

  const type = (text: string) => {
    const isMode = /^[0-7]{3}$/.test(text)
    if (isMode) setChange(allTo(parseInt(text, 8)))
    setTyped(isMode ? null : text)
  }
  const apply = async () => {
    if (typed !== null) throw "Enter three digits from 0 to 7."
    if (!change.mask) return close()
    try {
      await changeModes(sessionId, entries, change)
      close()
    } finally {
      await done()
    }
  }
  return (
    <Question
      title={`Permissions for ${entries.length > 1 ? counted(entries.length, "item") : plainName(first!.name)}`}
      main={{ label: "Change permissions", act: apply }}
      others={[{ label: "Cancel", keys: "Escape", act: close }]}
    >
      <AffectedFiles does="Changes" entries={entries} owner={owner} />
      <table className="permissions-table">
        <thead>
          <tr>
            <th />
            {what.map((name) => (
              <th key={name}>{name}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {whose.map((name, row) => (
            <tr key={name}>
              <th>
                {name} {row === 0 && entries.length === 1 && <span>{plainName(first!.owner ?? "")}</span>}
              </th>
              {what.map((can, column) => {
                const bit = 0o400 >> (row * 3 + column)
                return (
                  <td key={can}>
                    <input
                      type="checkbox"
                      aria-label={`${name}: ${can}`}
                      checked={(all & bit) !== 0}
                      ref={(box) => void (box && (box.indeterminate = (any & ~all & bit) !== 0))}
                      onChange={() => {
                        setChange(press(before, change, bit))
                        setTyped(null)
                      }}
                    />
                  </td>
                )
              })}
            </tr>
          ))}
        </tbody>
      </table>
      {withSetId.length > 0 && (
        <p>The set-user-ID and set-group-ID bits of {firstOf(withSetId)} will be lost.</p>
      )}
      <div className="octal">
        <input
          aria-label="Permissions as an octal number"
          className="mono"
          value={typed ?? (all === any ? octal(all) : "")}
          maxLength={3}
          onChange={(event) => type(event.target.value)}
        />
        <span className="quiet">was {was.all === was.any ? octal(was.all) : "mixed"}</span>
      </div>
    </Question>
  )
}
