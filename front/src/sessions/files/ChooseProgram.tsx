import { useState } from "react"

import { Field } from "../../ui/Form"
import { Question } from "../../ui/Question"
import { nameOf, plainName } from "../../ui/paths"

/** Hands a file to the program that the desktop has for it. */
const desktopsOwn = "xdg-open"

interface ChooseProgramProps {
  name: string
  open: (program: string) => unknown
  close: () => void
}

export function ChooseProgram({ name, open, close }: ChooseProgramProps) {
  const [program, setProgram] = useState<string>()
  const choosing = program !== undefined
  return (
    <Question
      title={`Open ${plainName(name)} on this computer?`}
      main={{ label: "Open", act: () => open(program?.trim() || desktopsOwn) }}
      others={[
        !choosing && { label: "Another program …", act: () => setProgram("") },
        { label: "Cancel", keys: "Escape", act: close },
      ]}
    >
      <p className="quiet">
        {!choosing && "It opens in the program that this desktop has for it. "}What you save there goes back
        to the host.
      </p>
      {choosing && (
        <Field label="Program">
          <input
            autoFocus
            className="mono"
            placeholder="Its name, or where it is"
            value={program}
            onChange={(event) => setProgram(event.target.value)}
          />
        </Field>
      )}
    </Question>
  )
}

interface KeptCopyProps {
  remotePath: string
  localPath: string
  close: () => void
}

/** Says where to find what hasn't reached its host. */
export function KeptCopy({ remotePath, localPath, close }: KeptCopyProps) {
  return (
    <Question
      title={`${plainName(nameOf(remotePath))} has changes that its host doesn’t have`}
      state="unsaved"
      here={false}
      main={{ label: "OK", keys: "Escape", act: close }}
    >
      <p>The copy on this computer stays:</p>
      <code>{plainName(localPath, 1000)}</code>
    </Question>
  )
}
