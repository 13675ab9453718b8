import { create } from "zustand"

import {
  type JumpProgress,
  type SessionState,
  type SessionTab,
  type TabUpdates,
  call,
  on,
} from "../../backend"
import { closeQuestion, openQuestion } from "../../ui/questions"
import { hostUsed, keepHostKey, useHosts } from "../../vault/hosts/store"
import { type Wish, hearSecurityKey } from "../../vault/keys/securityKey"
import { panesOf, tabNow, told, useWorkspace, windowIn } from "../../window/workspace"
import { HostKey } from "./HostKey"
import { SignIn } from "./SignIn"
import { connectedAgain, describeEnd, notify, useNotices } from "./notices"
import { Screen } from "./screen"
import { missingSecret } from "./secrets"

/** How far a connection is that is being made. */
interface Progress {
  steps: readonly JumpProgress[]
  wish: Wish | null
}

/** By the sessions' ids. A connection has the same id as its session, so that also a page which hasn't begun it knows
 *  what it asks. */
export const useProgress = create<Record<string, Progress>>(() => ({}))

const screens = new Map<string, Screen>()
/** What is heard of connections that are being made. */
const followed = new Map<string, () => void>()

/** The screen of a pane, which connects when it's shown first. */
export function screenOf(pane: string): Screen {
  const old = screens.get(pane)
  if (old) return old
  const screen = new Screen({
    typed: (text) => group(pane).forEach((id) => typeInto(id, text)),
    send: (bytes) => send(pane, bytes),
    resized: () => tellSize(pane),
    ended: (end) => notify(pane, { ...describeEnd(end), place: screen.lines(3) }),
    movedTo: (currentDirectory) => change(pane, { metadata: { currentDirectory } }),
  })
  screens.set(pane, screen)
  const { sshSessionId, status, metadata } = tabNow(pane)!
  if (!sshSessionId) connect(pane)
  else if (status === "connecting") screen.listen(sshSessionId)
  else if (metadata.errorMessage) tellFailure(pane, metadata.errorMessage)
  else screen.redraw(sshSessionId).catch((reason) => tellFailure(pane, String(reason)))
  return screen
}

/** The panes that get what is typed into one: itself, or all of a group that types to all. */
export function group(pane: string): string[] {
  const host = Object.values(useWorkspace.getState().tabs).find(
    (tab) => tab.panes?.broadcast && panesOf(tab).includes(pane),
  )
  return host ? panesOf(host).filter((id) => tabNow(id)?.type === "ssh") : [pane]
}

function typeInto(pane: string, text: string) {
  const { status, sshSessionId } = tabNow(pane) ?? {}
  if (status === "connected") screenOf(pane).type(text)
  else if (status === "connecting" && text === "\x1b") cancelConnecting(sshSessionId!)
  else if (status !== "connecting" && text === "\r") connect(pane)
}

function send(pane: string, bytes: Uint8Array) {
  const { sshSessionId, status } = tabNow(pane) ?? {}
  if (status === "connected")
    call("ssh_send_data", { sessionId: sshSessionId!, data: [...bytes] }).catch(() => {})
}

export function tellSize(pane: string) {
  const { sshSessionId, status } = tabNow(pane) ?? {}
  if (status === "connected")
    call("ssh_resize_terminal", { sessionId: sshSessionId!, ...screenOf(pane).size }).catch(() => {})
}

/** Changes what the back end keeps of a pane, for other windows and for pages that are drawn anew. */
async function change(pane: string, { metadata, ...updates }: TabUpdates) {
  const tab = tabNow(pane)
  if (!tab) return
  await call("session_update_tab", {
    tabId: pane,
    updates: { ...updates, metadata: { ...tab.metadata, ...metadata } },
  })
}

/** Begins a session, below what the terminal shows. */
export async function connect(pane: string) {
  const sessionId = crypto.randomUUID()
  closeQuestion(pane)
  await change(pane, { sshSessionId: sessionId, status: "connecting", metadata: { errorMessage: null } })
  await told(({ tabs }) => !tabs[pane] || tabs[pane].sshSessionId === sessionId)
  const hostEntryId = tabNow(pane)?.hostId
  if (!hostEntryId) return // it has been closed meanwhile
  screenOf(pane).listen(sessionId)
  try {
    const input = { hostEntryId, connectionId: sessionId, sessionId }
    await call("ssh_connect_with_vault_entry", { input })
    if (!tabNow(pane)) return await call("ssh_disconnect", { sessionId })
    hostUsed(hostEntryId)
  } catch (reason) {
    if (tabNow(pane)?.sshSessionId !== sessionId) return
    await change(pane, { status: "error", metadata: { errorMessage: String(reason) } })
  }
}

/** A connection couldn't be made: asks for what would have helped, or says why. */
function refused({ id: pane, hostId, sshSessionId, metadata }: SessionTab) {
  const errorMessage = metadata.errorMessage ?? ""
  const steps = useProgress.getState()[sshSessionId!]?.steps ?? []
  const secret = missingSecret(errorMessage, hostId!, steps)
  if (!secret) return tellFailure(pane, errorMessage)
  const giveUp = () => {
    closeQuestion(pane)
    tellFailure(pane, errorMessage)
  }
  openQuestion({
    id: pane,
    place: pane,
    show: (here) => <SignIn {...{ pane, secret, steps, giveUp, here }} />,
  })
}

/** A screen that hasn't been drawn yet says it when it is. */
function tellFailure(pane: string, why: string) {
  const place = screens.get(pane)?.lines(3)
  if (place) notify(pane, { state: "failed", what: "Failed", why, place })
}

export const cancelConnecting = (sessionId: string) =>
  call("ssh_cancel_connection", { connectionId: sessionId })

/** Ends what a pane does that is being closed. */
export async function endSession({ sshSessionId, status }: SessionTab) {
  if (!sshSessionId) return
  if (status === "connecting") await cancelConnecting(sshSessionId)
  else await call("ssh_disconnect", { sessionId: sshSessionId })
}

/** Hears what a connection tells and asks while it's being made. */
function follow({ id: pane, sshSessionId, hostId }: SessionTab) {
  const sessionId = sshSessionId!
  const progress = (news: (before: Progress) => Partial<Progress>) =>
    useProgress.setState((all) => {
      const before = all[sessionId] ?? { steps: [], wish: null }
      return { [sessionId]: { ...before, ...news(before) } }
    })
  const hosts = [hostId!, ...(useHosts.getState().hosts.get(hostId!)?.jumpHostIds ?? [])]
  const stops = [
    on("ssh-jump-progress", (step) => {
      if (step.connectionId !== sessionId) return
      closeQuestion(sessionId)
      progress(({ steps }) => ({ steps: [...steps, step] }))
    }),
    on(`ssh-fingerprint-mismatch-${sessionId}`, (question) =>
      openQuestion({
        id: sessionId,
        place: pane,
        show: (here) => <HostKey question={question} here={here} />,
      }),
    ),
    hearSecurityKey([sessionId], (wish) => progress(() => ({ wish }))),
    ...hosts.flatMap((host) => [
      on(`ssh-fingerprint-saved-${host}`, ({ fingerprint }) => keepHostKey(host, fingerprint)),
      on(`ssh-fingerprint-updated-${host}`, ({ fingerprint }) => keepHostKey(host, fingerprint)),
    ]),
  ]
  return () => {
    stops.forEach((stop) => stop())
    closeQuestion(sessionId)
  }
}

/** Keeps to the terminals that this window has. */
function look(state: SessionState) {
  const tabs = (ids: string[]) => ids.flatMap((id) => state.tabs[id] ?? [])
  const ours = tabs(tabs(windowIn(state).tabIds).flatMap(panesOf))
  for (const tab of ours) {
    const { status, sshSessionId } = tab
    if (status === "connecting" && sshSessionId && !followed.has(sshSessionId))
      followed.set(sshSessionId, follow(tab))
  }
  for (const [sessionId, stop] of followed) {
    const tab = ours.find((tab) => tab.sshSessionId === sessionId)
    if (tab?.status === "connecting") continue
    stop()
    followed.delete(sessionId)
    if (tab?.status === "connected") connectedAgain(tab.id)
    if (tab?.status === "error") refused(tab)
  }
  for (const pane of screens.keys()) if (!ours.some(({ id }) => id === pane)) forget(pane)
}

function forget(pane: string) {
  screens.get(pane)!.dispose()
  screens.delete(pane)
  closeQuestion(pane)
  useNotices.setState({ [pane]: [] })
}

export function followTerminals() {
  look(useWorkspace.getState())
  const stop = useWorkspace.subscribe(look)
  return () => {
    stop()
    followed.forEach((stop) => stop())
    followed.clear()
    ;[...screens.keys()].forEach(forget)
  }
}
