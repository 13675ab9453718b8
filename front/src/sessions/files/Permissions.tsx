import { useState } from "react"

import { type FileEntry, call } from "../../backend"
import { Question } from "../../ui/Question"
import { counted } from "../../ui/text"
import { plainName } from "../../ui/paths"
import { AffectedFiles, type Owner } from "./AffectedFiles"

interface PermissionsProps {
  sessionId: string
  entries: readonly FileEntry[]
  owner: Owner
  close: () => void
  done: () => unknown
}

const whose = ["Owner", "Group", "Others"]
const what = ["Read", "Write", "Execute"]

const modeOf = (permissions = "") =>
  [...permissions].reduce((mode, sign) => mode * 2 + Number(sign !== "-"), 0)
const octal = (mode: number) => mode.toString(8).padStart(3, "0")

/** Changes the permissions of files on a host. */
export function Permissions({ sessionId, entries, owner, close, done }: PermissionsProps) {
  const [first] = entries
  const before = modeOf(first!.permissions)
  const [text, setText] = useState(octal(before))
  const mode = /^[0-7]{3}$/.test(text) ? parseInt(text, 8) : undefined

  const change = async () => {
    if (mode === undefined) throw "Enter three digits from 0 to 7."
    try {
      for (const { path, uid } of entries)
        await call("sftp_chmod", { sessionId, path, mode, ...(uid !== undefined && { listedUid: uid }) })
      close()
    } finally {
      await done()
    }
  }
  return (
    <Question
      title={`Permissions for ${entries.length > 1 ? counted(entries.length, "file") : plainName(first!.name)}`}
      main={{ label: "Change permissions", act: change }}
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
                      checked={((mode ?? 0) & bit) !== 0}
                      onChange={() => setText(octal((mode ?? 0) ^ bit))}
                    />
                  </td>
                )
              })}
            </tr>
          ))}
        </tbody>
      </table>
      <div className="octal">
        <input
          aria-label="Permissions as an octal number"
          className="mono"
          value={text}
          maxLength={3}
          onChange={(event) => setText(event.target.value)}
        />
        <span className="quiet">was {octal(before)}</span>
      </div>
    </Question>
  )
}
