import { useRef, useState } from "react"

import { type FileSession, call } from "../../backend"
import { Field } from "../../ui/Form"
import { Question } from "../../ui/Question"
import { closeQuestion, openQuestion } from "../../ui/questions"
import { plain } from "../../ui/text"
import { changeTab, tabNow } from "../../workspace/workspace"
import { listsOf } from "./lists"

/** Shows the files as somebody else sees them. A folder that isn't for those eyes is left. */
async function see(pane: string, { privilegeMode, elevatedVia, remoteHome }: FileSession) {
  await changeTab(pane, { metadata: { privilegeMode, elevatedVia: elevatedVia ?? null } })
  const { there } = listsOf(pane)
  if (!(await there.go(there.now.path ?? remoteHome))) await there.go(remoteHome)
}

/** Becomes root in a pane. Gives what stands in the way, if it's a password. */
async function tryRoot(pane: string, password?: string) {
  const sessionId = tabNow(pane)!.sftpSessionId!
  const answer = await call("sftp_enable_elevation", {
    sessionId,
    ...(password !== undefined && { password }),
  })
  if (answer.status !== "elevated") return answer.status
  closeQuestion(`${pane}-root`)
  await see(pane, answer.session)
  return null
}

export async function becomeRoot(pane: string) {
  const { there } = listsOf(pane)
  there.use.setState({ problem: null })
  try {
    if (!(await tryRoot(pane))) return
  } catch (reason) {
    return there.use.setState({ problem: String(reason) })
  }
  openQuestion({
    id: `${pane}-root`,
    place: pane,
    show: (here) => <RootPassword pane={pane} here={here} />,
  })
}

export async function leaveRoot(pane: string) {
  await see(pane, await call("sftp_disable_elevation", { sessionId: tabNow(pane)!.sftpSessionId! }))
}

function RootPassword({ pane, here }: { pane: string; here: boolean }) {
  const { title, metadata } = tabNow(pane)!
  const [password, setPassword] = useState("")
  const [wrong, setWrong] = useState(false)
  const field = useRef<HTMLInputElement>(null)
  const become = async () => {
    if (!(await tryRoot(pane, password))) return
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
