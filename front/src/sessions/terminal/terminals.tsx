import { type SessionLog, type SessionState, type SessionTab, type TabMetadata, call } from "../../backend"
import { closeQuestion, useQuestions } from "../../ui/questions"
import { hostUsed } from "../../vault/hosts/changeHost"
import { ring } from "../../workspace/bells"
import { until, watch } from "../../ui/stores"
import { Attention, typingPause } from "../../ui/surprise"
import { changeTab, panesHere, tabNow, useWorkspace } from "../../workspace/workspace"
import { connectAsOf, overridesFor } from "../connecting/connectAs"
import { cancelConnecting } from "../connecting/connection"
import { beginOnce, followConnections } from "../connecting/paneConnections"
import { resumeForwards } from "../forwards/TerminalForward"
import { isIgnored, terminalSeen } from "./afterRestart"
import { connectedAgain, describeEnd, notify } from "./notices"
import { followLogs, noteLog } from "./SessionLog"
import { Screen, screens } from "./screen"
import { hasTyped, noteTyped } from "./detectSystem"
import { giveToAll, updateLeftOut } from "./typingInAll"

/** In milliseconds. While the user resizes a window, its size changes with each frame. Shells draw their prompt again for
 *  each size that they learn of, and erase other lines if it has changed again by then. */
const resizeDelay = 100

/** Returns the screen of a pane. The first call creates it and connects the pane. */
export function screenOf(pane: string): Screen {
  const old = screens.get(pane)
  if (old) return old
  let later: ReturnType<typeof setTimeout>
  const resized = () => {
    clearTimeout(later)
    const tell = () => screens.get(pane) === screen && tellSize(pane)
    later = setTimeout(tell, screen.isFullScreen() ? 0 : resizeDelay)
  }
  const screen = new Screen({
    typed: (text) => isIgnored(text) || giveToAll(pane, (id) => typeInto(id, text)),
    resized,
    ended: (end) => notify(pane, screen, describeEnd(end, hasTyped(tabNow(pane)))),
    movedTo: (currentDirectory) => changeTab(pane, { metadata: { currentDirectory } }),
    rang: () => ring(pane),
  })
  screens.set(pane, screen)
  const { sshSessionId, status, metadata } = tabNow(pane)!
  if (!sshSessionId) connect(pane)
  else if (status === "connecting") screen.listen(sshSessionId)
  else drawHistory(pane, screen, sshSessionId, metadata)
  return screen
}

/** Draws the history of a session that began while another page showed its pane. */
async function drawHistory(
  pane: string,
  screen: Screen,
  sessionId: string,
  { errorMessage, wanted }: TabMetadata,
) {
  try {
    await screen.redraw(sessionId)
    terminalSeen()
  } catch (reason) {
    errorMessage ??= String(reason)
  }
  // A question tells the reason itself.
  if (errorMessage && !wanted) tellFailure(pane, errorMessage)
}

/** Text that was typed while a pane connects. The host receives all of it or nothing, as the rest of a command could
 *  run as a different one. */
const typedAhead = new Map<string, string>()

/** A pane's status follows a little later than `typedAhead`, which in turn is deleted by questions. */
const isConnecting = (pane: string) => typedAhead.has(pane) || tabNow(pane)?.status === "connecting"

function typeInto(pane: string, text: string) {
  const tab = tabNow(pane)
  if (!tab) return
  const { status, sshSessionId } = tab
  if (status === "connected") {
    screenOf(pane).type(text)
    noteTyped(tab, text)
  } else if (status === "connecting" && text === "\x1b") cancelConnecting(sshSessionId!)
  else if (isConnecting(pane)) typedAhead.set(pane, (typedAhead.get(pane) ?? "") + text)
  else if (text !== "\r") attentionTo(pane).lose(typingPause)
  else if (attentionTo(pane).isLost) attentionTo(pane).lose()
  else connect(pane)
}

/** Pastes text into a terminal. While that connects, the text waits like what is typed. */
export const paste = (pane: string, text: string) =>
  isConnecting(pane) ? typeInto(pane, text.replace(/\r?\n/g, "\r")) : screenOf(pane).paste(text)

/** By the ids of panes whose sessions have ended. Text that was meant for the old session must neither start a new one
 *  nor run in its shell, so Enter reconnects only after a pause. */
const attentions = new Map<string, Attention>()

function attentionTo(pane: string): Attention {
  const attention = attentions.get(pane) ?? new Attention()
  attentions.set(pane, attention)
  return attention
}

function connected(pane: string) {
  connectedAgain(pane)
  resumeForwards(pane)
  const text = typedAhead.get(pane)
  typedAhead.delete(pane)
  if (text) typeInto(pane, text)
}

export function tellSize(pane: string) {
  const { sshSessionId, status } = tabNow(pane) ?? {}
  const size = status === "connected" && screenOf(pane).size
  if (size) call("ssh_resize_terminal", { sessionId: sshSessionId!, ...size }).catch(() => {})
}

/** Clears a terminal, and the history from which it would be redrawn. */
export async function clearTerminal({ id: pane, sshSessionId }: SessionTab) {
  await call("ssh_clear_session_history", { sessionId: sshSessionId! })
  screenOf(pane).clear()
}

/** Starts a session below the existing lines. */
export async function connect(pane: string) {
  const sessionId = crypto.randomUUID()
  const formerSessionId = tabNow(pane)?.sshSessionId
  typedAhead.set(pane, "")
  closeQuestion(pane)
  const metadata = { errorMessage: null, errorKind: null, logFailure: null }
  const begun = await beginOnce(pane, async () => {
    await changeTab(pane, { sshSessionId: sessionId, status: "connecting", metadata })
    await until(useWorkspace, ({ tabs }) => !tabs[pane] || tabs[pane].sshSessionId === sessionId)
  }).catch((reason) => {
    typedAhead.delete(pane)
    throw reason
  })
  const tab = tabNow(pane)
  if (!begun || !tab) return // it has been closed in the meantime
  const hostEntryId = tab.hostId!
  const chosen = connectAsOf(tab)
  screenOf(pane).listen(sessionId)
  try {
    const input = {
      hostEntryId,
      connectionId: sessionId,
      sessionId,
      ...screenOf(pane).size,
      ...(formerSessionId && { formerSessionId }),
      ...overridesFor(hostEntryId, chosen),
      ...(chosen.sessionLog && { sessionLog: chosen.sessionLog }),
    }
    const answer = await call("ssh_connect_with_vault_entry", { input })
    if (tabNow(pane)?.sshSessionId !== sessionId) return await call("ssh_disconnect", { sessionId })
    hostUsed(hostEntryId)
    const { sessionLog } = JSON.parse(answer) as { sessionLog: SessionLog | null }
    if (sessionLog) noteLog(sessionLog)
  } catch {
    // The tab shows the reason.
  }
}

/** Shows why connecting failed. A screen that hasn't been created yet does so when it is. */
function tellFailure(pane: string, why: string) {
  typedAhead.delete(pane)
  if (!why) return // it was connected only for a moment, and tells itself that it has ended
  const screen = screens.get(pane)
  if (screen) notify(pane, screen, { state: "failed", why })
}

function forget(pane: string) {
  screens.get(pane)!.dispose()
  screens.delete(pane)
  typedAhead.delete(pane)
  attentions.delete(pane)
}

/** Manages the terminals of this window until the returned function is called. */
export function followTerminals() {
  const follow = (state: SessionState, before: SessionState) => {
    const ours = panesHere(state)
    for (const pane of screens.keys()) {
      if (!ours.some(({ id }) => id === pane)) forget(pane)
      else if (state.tabs[pane]?.status !== before.tabs[pane]?.status) attentionTo(pane).lose()
    }
  }
  const stops = [
    followConnections({
      sessionOf: (tab) => tab.sshSessionId,
      connect,
      connected,
      failed: tellFailure,
    }),
    followLogs(),
    useWorkspace.subscribe(follow),
    watch(useWorkspace, updateLeftOut),
    // Keys go to the question from now on, so what was typed before is incomplete.
    useQuestions.subscribe(({ questions }) => questions.forEach(({ place }) => typedAhead.delete(place))),
  ]
  return () => {
    stops.forEach((stop) => stop())
    ;[...screens.keys()].forEach(forget)
  }
}
