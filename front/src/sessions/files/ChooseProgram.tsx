import { useEffect, useState } from "react"

import { type FileEntry, on } from "../../backend"
import { Field } from "../../ui/Form"
import { Question } from "../../ui/Question"
import { folderOf, nameOf, plainName } from "../../ui/paths"
import { plain } from "../../ui/text"
import { useAnswer } from "../../ui/useAnswer"
import { amount } from "./transferTexts"

/** Opens a file with the desktop's default program for it. */
const desktopsOwn = "xdg-open"

export const programName = (path: string) =>
  path === desktopsOwn ? "the default program" : plainName(nameOf(path))

interface ChooseProgramProps {
  sessionId: string
  entry: FileEntry
  /** Why the file can't be edited in vostel. */
  why: string | undefined
  open: (program: string) => unknown
  close: () => void
}

export function ChooseProgram({ sessionId, entry, why, open, close }: ChooseProgramProps) {
  const [program, setProgram] = useAnswer<string | undefined>("program", undefined)
  const choosing = program !== undefined
  const [fetched, setFetched] = useState(0)
  const hear = (at: { sessionId: string; remotePath: string; transferredBytes: number }) =>
    at.sessionId === sessionId && at.remotePath === entry.path && setFetched(at.transferredBytes)
  useEffect(() => on("sftp://opening-progress", hear), [])
  return (
    <Question
      title={`Open ${plainName(entry.name)} on this computer?`}
      main={{ label: "Open", act: () => open(program?.trim() || desktopsOwn) }}
      others={[
        !choosing && { label: "Choose program…", act: () => setProgram("") },
        { label: "Cancel", keys: "Escape", act: close },
      ]}
    >
      {why && <p>{plain(why)}</p>}
      <p className="quiet">
        {!choosing && "It opens in the default program. "}Changes you save there are uploaded to the host.
      </p>
      {choosing && (
        <Field label="Program">
          <input
            autoFocus
            className="mono"
            placeholder="Name or path"
            value={program}
            onChange={(event) => setProgram(event.target.value)}
          />
        </Field>
      )}
      {fetched > 0 && <p className="figures">Downloading… {amount(fetched, entry.size ?? 0)}</p>}
    </Question>
  )
}

interface KeptCopyProps {
  remotePath: string
  localPath: string
  hasChanges: boolean
  close: () => void
}

/** Shows where to find an edited copy that wasn't uploaded to its host, or the files that were saved beside it. */
export function KeptCopy({ remotePath, localPath, hasChanges, close }: KeptCopyProps) {
  const name = plainName(nameOf(remotePath))
  return (
    <Question
      title={
        hasChanges ? `Changes to ${name} weren’t uploaded` : `Files saved beside ${name} weren’t uploaded`
      }
      state="unsaved"
      main={{ label: "OK", keys: "Escape", act: close }}
    >
      <p>{hasChanges ? "The edited copy is" : "They are"} still on this computer:</p>
      <code>{plainName(hasChanges ? localPath : folderOf(localPath), 1000)}</code>
    </Question>
  )
}
