// Handles requests of the back end that need the main window: an agent wants to open a terminal, or to use a host. If
// one fails, the agent receives the error message.

import { type WindowRequest, type Events, type SessionState, call, on } from "../backend"
import { useQuestions } from "../ui/questions"
import { until } from "../ui/stores"
import { useHosts } from "../vault/hosts/store"
import { useProgress } from "../sessions/connecting/connection"
import { connectsFor } from "../sessions/connecting/ForAgent"
import { connect } from "../sessions/terminal/terminals"
import { terminalOn } from "../sessions/terminal/terminalOn"
import { isOffline, tabNow, windowNow, useWorkspace, windowIn } from "../workspace/workspace"

/** In milliseconds. Slightly less than the back end's time limit. */
const requestTimeLimit = 115_000
/** In milliseconds. Between a question that was answered and the connection that this starts, a tab isn't considered
 *  failed. */
const breath = 500

/** Throws if the host is no longer in the vault. */
async function find({ hostId }: WindowRequest) {
  await loaded()
  if (!useHosts.getState().hosts.has(hostId)) throw "This server is no longer in the user's vault."
}

/** Waits until all hosts are loaded, which takes a while after unlocking. */
const loaded = () => until(useHosts, ({ loading }) => !loading)

/** Opens a tab in the background, so that the user isn't interrupted. */
async function openBehind(hostId: string) {
  const { activeTabId } = windowNow()
  const created = call("session_create_tab", { windowId: null, config: terminalOn(hostId) })
  // If home is shown, the new tab would replace it. Both calls are sent together, so that the page never shows the tab
  // in between.
  if (!activeTabId) call("session_set_active_tab", { windowId: null, tabId: null })
  const { id } = await created
  await until(useWorkspace, ({ tabs }) => id in tabs)
  return id
}

/** Waits until a tab is connected, and returns its session id. The user may be asked for a password, or to verify the
 *  host key: `asks` is called then. */
const connected = (pane: string, asks: () => unknown) =>
  new Promise<string>((resolve, reject) => {
    const end = (settle: () => void) => {
      stops.forEach((stop) => stop())
      clearTimeout(limit)
      settle()
    }
    let hasAsked = false
    const isAsking = () => useQuestions.getState().questions.some(({ place }) => place === pane)
    const hasFailed = () => !isAsking() && isOffline(tabNow(pane)?.status)
    const check = () => {
      const tab = tabNow(pane)
      if (!tab) return end(() => reject("The user closed the terminal."))
      const needsUser = isAsking() || !!useProgress.getState()[tab.sshSessionId ?? ""]?.prompt
      if (needsUser && !hasAsked) asks()
      hasAsked ||= needsUser
      if (tab.status === "connected") return end(() => resolve(tab.sshSessionId!))
      const why = tab.metadata.errorMessage ?? "The terminal closed right after it opened."
      if (hasFailed()) setTimeout(() => hasFailed() && end(() => reject(why)), breath)
    }
    const stops = [useWorkspace, useQuestions, useProgress].map((store) => store.subscribe(check))
    const limit = setTimeout(
      () => end(() => reject("The user did not sign in to the server in time.")),
      requestTimeLimit,
    )
  })

/** Whether the user is in an agent's tab, or has done something with it. */
function isUsers(id: string, state = useWorkspace.getState()) {
  const { tabIds, activeTabId } = windowIn(state)
  return id === activeTabId || !tabIds.includes(id) || !!state.tabs[id]?.panes
}

/** Closes an agent's tab unless the user needs it. What they are typing there would go to the next tab. */
async function closeTab(id: string) {
  const tab = tabNow(id)
  if (!tab || isUsers(id)) return
  await call("session.end_tab", { tabId: id })
}

/** Agents' tabs that the user hasn't looked at. They close when their sessions end, so that agents can't fill the tab
 *  strip. */
const unseen = new Set<string>()

function sweep(state: SessionState) {
  for (const id of unseen) {
    const isOver = isOffline(state.tabs[id]?.status)
    if (isOver || isUsers(id, state)) unseen.delete(id)
    if (isOver) closeTab(id)
  }
}

/** Opens a terminal for an agent, in an ordinary tab. The tab is closed again if the agent can't use it. */
async function openTerminal(request: WindowRequest) {
  await find(request)
  const { hostId, agentName, requestId } = request
  const id = await openBehind(hostId)
  let stopNaming = connectsFor(id, { agentName })
  try {
    // The user may not see the tab, and not even this window.
    const session = connected(id, () => call("agents.ask_to_sign_in", { requestId, tabId: id }))
    connect(id)
    const sessionId = await session
    unseen.add(id)
    if (!(await answer(request, { value: { sessionId } }))) await closeTab(id)
  } catch (reason) {
    await closeTab(id)
    if (tabNow(id)) stopNaming = connectsFor(id, { agentName, isOver: true })
    throw reason
  } finally {
    until(useWorkspace, ({ tabs }) => !tabs[id] || tabs[id].status === "connected").then(stopNaming)
  }
}

const answer = ({ requestId }: WindowRequest, result: { value?: unknown; error?: string }) =>
  call("agents_bridge_answer", { requestId, ...result })

/** Signs in as saved in the vault, without overrides. */
const itsOwnWay = {}

const handlers = {
  "agents://open-terminal": openTerminal,
  "agents://prepare-host": async (request) => {
    await find(request)
    await answer(request, { value: itsOwnWay })
  },
  "agents://confirm-route": async (request) => {
    await find(request)
    await answer(request, { value: true })
  },
} satisfies Partial<Record<keyof Events, (request: WindowRequest) => Promise<unknown>>>

export function followWindowRequests() {
  const stops = (Object.keys(handlers) as (keyof typeof handlers)[]).map((event) =>
    on(event, (request: WindowRequest) =>
      handlers[event](request).catch((reason) => answer(request, { error: String(reason) })),
    ),
  )
  stops.push(useWorkspace.subscribe(sweep))
  return () => {
    stops.forEach((stop) => stop())
    unseen.clear()
  }
}
