import { type ReactNode, useEffect, useState } from "react"

import { call } from "../backend"
import { withTilde } from "./paths"
import { Group } from "./Form"

interface LineProps {
  label: string
  /** The current value. */
  children: ReactNode
  buttons?: ReactNode
  /** Shown below. */
  note?: ReactNode
  /** Why what a button does has failed. */
  error?: string | undefined
}

/** A line with a label, the current value and the buttons that change it. */
export const Line = ({ label, children, buttons, note, error }: LineProps) => (
  <Group label={label} error={error}>
    <div className="line">
      <span>{children}</span>
      {buttons}
    </div>
    {note && <small>{note}</small>}
  </Group>
)

/** A path on this computer, with "~" for the home folder. */
export function Path({ path }: { path: string }) {
  const [home, setHome] = useState("")
  useEffect(() => {
    call("local_get_home_dir").then(setHome)
  }, [])
  return <code title={path}>{withTilde(path, home)}</code>
}
