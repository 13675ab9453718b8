import { useRef, useState } from "react"

import { type FileSession, call } from "../../backend"
import { Field } from "../../ui/Form"
import { Question } from "../../ui/Question"
import { closeQuestion, openQuestion } from "../../ui/questions"
import { plain } from "../../ui/text"
import { changeTab, tabNow } from "../../workspace/workspace"
import { listsOf } from "./lists"

/** Shows the host's files as another user. If that user can't open the folder, their home folder is shown. */
async function see(
  pane: string,
  { privilegeMode, elevatedVia, remoteHome }: FileSession,
  path?: string | null,
) {
  await changeTab(pane, { metadata: { privilegeMode, elevatedVia: elevatedVia ?? null } })
  const { there } = listsOf(pane)
  if (!(await there.go(path ?? there.now.path ?? remoteHome))) await there.go(remoteHome)
}

/** Switches a pane to root and opens a folder. If sudo needs a password, returns whether it's missing or wrong. */
async function tryRoot(pane: string, path: string | null, password?: string) {
  const sessionId = tabNow(pane)!.sftpSessionId!
  const answer = await call("sftp_enable_elevation", {
    sessionId,
    ...(password !== undefined && { password }),
  })
  if (answer.status !== "elevated") return answer.status
  closeQuestion(`${pane}-root`)
  await see(pane, answer.session, path)
  return null
}

/** Switches a pane to root. If the user has just been denied access to a folder, it's opened as root. */
export async function becomeRoot(pane: string) {
  const { there } = listsOf(pane)
  const path = there.deniedPath
  there.use.setState({ problem: null })
  try {
    if (!(await tryRoot(pane, path))) return
  } catch (reason) {
    return there.use.setState({ problem: String(reason) })
  }
  openQuestion({
    id: `${pane}-root`,
    place: pane,
    show: (here) => <RootPassword pane={pane} path={path} here={here} />,
  })
}

export async function leaveRoot(pane: string) {
  await see(pane, await call("sftp_disable_elevation", { sessionId: tabNow(pane)!.sftpSessionId! }))
}

interface RootPasswordProps {
  pane: string
  /** The folder to open as root; null for the current one. */
  path: string | null
  here: boolean
}

function RootPassword({ pane, path, here }: RootPasswordProps) {
  const { title, metadata } = tabNow(pane)!
  const [password, setPassword] = useState("")
  const [wrong, setWrong] = useState(false)
  const field = useRef<HTMLInputElement>(null)
  const become = async () => {
    if (!(await tryRoot(pane, path, password))) return
    setWrong(true)
    field.current?.select()
  }
  const giveUp = () => closeQuestion(`${pane}-root`)
  return (
    <Question
      title={`Password for ${metadata.username}@${title}`}
      state="asks"
      here={here}
      main={{ label: "Browse as root", act: become }}
      others={[{ label: "Cancel", keys: "Escape", act: giveUp }]}
    >
      <p>sudo on {plain(title)} needs your password to show files as root.</p>
      {wrong && <p role="alert">sudo rejected this password.</p>}
      <Field label="Password">
        <input
          ref={field}
          type="password"
          value={password}
          onFocus={(event) => event.target.select()}
          onChange={(event) => setPassword(event.target.value)}
        />
      </Field>
    </Question>
  )
}
