import { useRef, useState } from "react"

import {
  type FileSession,
  type HostKeyQuestion,
  type SessionTab,
  type UnconfirmedKey,
  call,
} from "../../backend"
import { Field } from "../../ui/Form"
import { giveKeyboard } from "../../ui/keyboard"
import { Question } from "../../ui/Question"
import { closeQuestion, openQuestion } from "../../ui/questions"
import { until } from "../../ui/stores"
import { inBrief, plain } from "../../ui/text"
import { useAnswer } from "../../ui/useAnswer"
import { distinctName } from "../../vault/hosts/distinctName"
import { changeTab, panesHere, tabNow, useWorkspace } from "../../workspace/workspace"
import { HostKey } from "../connecting/HostKey"
import { connectAsOf, overridesFor } from "../connecting/connectAs"
import { listsOf } from "./lists"
import { releaseFiles } from "./sessions"

/** Shows the host's files as another user. If that user can't open the folder, their home folder is shown. Until then,
 *  the list holds keys back. */
async function see(
  pane: string,
  { privilegeMode, elevatedVia, remoteHome }: FileSession,
  path?: string | null,
) {
  const { remote } = listsOf(pane)
  remote.awaitFiles()
  let isThere = false
  try {
    await changeTab(pane, { metadata: { privilegeMode, elevatedVia: elevatedVia ?? null } })
    isThere = (await remote.go(path ?? remote.now.path ?? remoteHome)) || (await remote.go(remoteHome))
  } finally {
    remote.endWaiting(isThere)
  }
}

const sessionOf = ({ sftpSessionId, metadata }: SessionTab) => sftpSessionId ?? metadata.fileSessionId!

/** Gives an editor a file session of its own if it shares one, so that only its file is used as root. */
async function separate({ id, hostId, metadata }: SessionTab) {
  const besideSessionId = metadata.fileSessionId!
  const { tabs } = await call("session_get_state")
  if (!Object.values(tabs).some((tab) => tab.id !== id && sessionOf(tab) === besideSessionId)) return
  const sessionId = crypto.randomUUID()
  const overrides = overridesFor(hostId!, connectAsOf({ metadata }))
  await call("sftp_open_session", {
    input: { hostEntryId: hostId!, connectionId: sessionId, sessionId, besideSessionId, ...overrides },
  })
  await changeTab(id, { metadata: { fileSessionId: sessionId } })
  await until(useWorkspace, ({ tabs }) => !tabs[id] || tabs[id].metadata.fileSessionId === sessionId)
  await releaseFiles(tabNow(id) ? besideSessionId : sessionId)
}

/** By pane. A second click on "Save as root" waits for the first one's session. */
const separations = new Map<string, Promise<void>>()

/** Becomes root in an editor, or in a list and the editors that share its session. The list shows a folder. Returns
 *  what stands in the way, if it's a password or the host's key. */
async function tryRoot(pane: string, path: string | null, password?: string, account?: string) {
  const tab = tabNow(pane)!
  if (tab.type === "file-editor") {
    if (!separations.has(pane))
      separations.set(
        pane,
        separate(tab).finally(() => separations.delete(pane)),
      )
    await separations.get(pane)
  }
  const sessionId = sessionOf(tabNow(pane)!)
  const answer = await call("sftp_enable_elevation", {
    sessionId,
    ...(password !== undefined && { password }),
    ...(account !== undefined && { account }),
  })
  if (answer.status !== "elevated") return answer
  closeQuestion(`${pane}-root`)
  const { privilegeMode, elevatedVia } = answer.session
  const state = useWorkspace.getState()
  const ours = new Set(panesHere(state).map(({ id }) => id))
  for (const { id, type } of Object.values(state.tabs).filter((tab) => sessionOf(tab) === sessionId))
    if (type === "sftp" && ours.has(id)) await see(id, answer.session, id === pane ? path : null)
    else await changeTab(id, { metadata: { privilegeMode, elevatedVia: elevatedVia ?? null } })
  return null
}

/** What the user wants to do as root. */
interface Wish {
  /** The button that does it. */
  label: string
  /** Continues "sudo needs your password to". */
  what: string
  /** The folder to open as root; null for the current one. */
  path?: string | null
  /** Called as root. */
  then?: () => unknown
}

/** Becomes root in a list or an editor, after asking for a password if that is needed. Throws if it isn't allowed. */
export async function askForRoot(pane: string, wish: Wish) {
  const refusal = await tryRoot(pane, wish.path ?? null)
  if (refusal) askFor(refusal, pane, wish)
  else await wish.then?.()
}

type Refusal = NonNullable<Awaited<ReturnType<typeof tryRoot>>>

/** Asks for the password, but first about the host's key if the user hasn't confirmed it yet. */
function askFor(refusal: Refusal, pane: string, wish: Wish) {
  const { hostKey: key, account } = refusal.status === "passwordRequired" ? refusal : {}
  const show = () =>
    key ? (
      <RootKey {...{ pane, wish, hostKey: key }} />
    ) : (
      <RootPassword key={account} {...{ pane, wish, account }} />
    )
  openQuestion({ id: `${pane}-root`, place: pane, show })
}

function RootKey({ pane, wish, hostKey }: RootQuestionProps & { hostKey: UnconfirmedKey }) {
  const { hostname, port, fingerprint, hostKeyType } = hostKey
  const { hostId, title } = tabNow(pane)!
  const answer = async (accept: boolean) => {
    if (!accept) return closeQuestion(`${pane}-root`)
    await call("sftp.confirm_host_key", { sessionId: sessionOf(tabNow(pane)!), fingerprint })
    askFor({ status: "passwordRequired" }, pane, wish)
  }
  const question: HostKeyQuestion = {
    kind: "firstUse",
    ...{ connectionId: "", questionId: "", hop: null },
    ...{ hostId: hostId!, hostName: distinctName(hostId) ?? title, hostname, port },
    ...{ storedFingerprint: "", actualFingerprint: fingerprint, actualHostKeyType: hostKeyType },
    sendsPassword: true,
  }
  return <HostKey {...{ question, pane, answer }} isConnected />
}

/** Becomes root in a list. If the user has just been refused a folder, root opens it. */
export async function becomeRoot(pane: string) {
  const { remote } = listsOf(pane)
  const path = remote.deniedPath
  remote.use.setState({ problem: null })
  giveKeyboard() // the path may have it, if the folder was typed there
  const wish = { label: "Browse as root", what: "show files as root", path }
  await askForRoot(pane, wish).catch((reason) => remote.use.setState({ problem: inBrief(reason) }))
}

export async function leaveRoot(pane: string) {
  await see(pane, await call("sftp_disable_elevation", { sessionId: tabNow(pane)!.sftpSessionId! }))
}

interface RootQuestionProps {
  pane: string
  wish: Wish
}

interface RootPasswordProps extends RootQuestionProps {
  /** The account whose password sudo requires, if it isn't the user's own. */
  account: string | undefined
}

function RootPassword({ pane, wish, account }: RootPasswordProps) {
  const { label, what, path = null, then } = wish
  const { title: name, hostId, metadata } = tabNow(pane)!
  const title = distinctName(hostId) ?? name
  const [password, setPassword] = useAnswer("password", "")
  const [wrong, setWrong] = useState(false)
  const field = useRef<HTMLInputElement>(null)
  const become = async () => {
    const refusal = await tryRoot(pane, path, password, account)
    if (!refusal) return void then?.()
    if (refusal.status === "passwordRequired") return askFor(refusal, pane, wish)
    setWrong(true)
    field.current?.select()
  }
  const giveUp = () => closeQuestion(`${pane}-root`)
  return (
    <Question
      title={`Password for ${account ? `${plain(account, 60)} on ` : `${metadata.username}@`}${title}`}
      state="asks"
      main={{ label, act: become }}
      others={[{ label: "Cancel", keys: "Escape", act: giveUp }]}
    >
      <p>
        sudo on {plain(title)} needs {account ? `the password of ${plain(account, 60)}` : "your password"} to{" "}
        {what}.
      </p>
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
