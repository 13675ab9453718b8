// What the back end needs of the main window for an agent. Whatever goes wrong here is what the agent is told.

import { type AgentErrand, type AgentEvents, type SessionState, call, on } from "../backend"
import { useQuestions } from "../ui/questions"
import { until } from "../ui/stores"
import { useHosts } from "../vault/hosts/store"
import { connectsFor } from "../sessions/connecting/ForAgent"
import { endSession, connect } from "../sessions/terminal/terminals"
import { terminalOn } from "../sessions/terminal/terminalOn"
import { tabNow, thisWindowNow, told, useWorkspace, windowIn } from "../workspace/workspace"

/** In milliseconds: a little less than the back end waits. */
const patience = 115_000
/** Between a password that is given and the connection that begins with it. */
const breath = 500

/** Fails unless the vault still has this host. */
async function find({ hostId }: AgentErrand) {
  await loaded()
  if (!useHosts.getState().hosts.has(hostId)) throw "This server is no longer in the user's vault."
}

/** Right after an unlock, the hosts come one after the other. */
const loaded = () => until(useHosts, ({ loading }) => !loading)

/** Opens a tab without taking the user away from what they do. */
async function openBehind(hostId: string) {
  const { activeTabId } = thisWindowNow()
  const created = call("session_create_tab", { windowId: null, config: terminalOn(hostId) })
  // Home would give way to it. Both are said at once, so that the page never draws what is between them.
  if (!activeTabId) call("session_set_active_tab", { windowId: null, tabId: null })
  const { id } = await created
  await told(({ tabs }) => id in tabs)
  return id
}

/** Waits until a tab is connected, and gives its session. It may ask its user for a password, or about a host key. */
const connected = (pane: string) =>
  new Promise<string>((resolve, reject) => {
    const end = (settle: () => void) => {
      stops.forEach((stop) => stop())
      clearTimeout(limit)
      settle()
    }
    const hasFailed = () => {
      const asked = useQuestions.getState().questions.some(({ place }) => place === pane)
      return !asked && ["error", "disconnected"].includes(tabNow(pane)?.status ?? "")
    }
    const look = () => {
      const tab = tabNow(pane)
      if (!tab) return end(() => reject("The user closed the terminal."))
      if (tab.status === "connected") return end(() => resolve(tab.sshSessionId!))
      const why = tab.metadata.errorMessage ?? "The terminal closed right after it opened."
      if (hasFailed()) setTimeout(() => hasFailed() && end(() => reject(why)), breath)
    }
    const stops = [useWorkspace.subscribe(look), useQuestions.subscribe(look)]
    const limit = setTimeout(
      () => end(() => reject("The user did not sign in to the server in time.")),
      patience,
    )
  })

async function closeTab(id: string) {
  const tab = tabNow(id)
  if (!tab) return
  await call("session_close_tab", { tabId: id })
  await endSession(tab).catch(() => {}) // there may never have been one
}

/** Tabs of agents at which their user hasn't looked. They go with their sessions, or an agent could fill the strip. */
const unseen = new Set<string>()

function sweep(state: SessionState) {
  const { tabIds, activeTabId } = windowIn(state)
  for (const id of unseen) {
    const isOver = ["error", "disconnected"].includes(state.tabs[id]?.status ?? "")
    const isTouched = id === activeTabId || !tabIds.includes(id) || state.tabs[id]?.panes
    if (isOver || isTouched) unseen.delete(id)
    if (isOver && !isTouched) closeTab(id)
  }
}

/** Gives the agent a terminal in a tab like any other. A tab that the agent doesn't get goes again. */
async function openTerminal(errand: AgentErrand) {
  await find(errand)
  const id = await openBehind(errand.hostId)
  const stopNaming = connectsFor(id, errand.agentName)
  try {
    const session = connected(id)
    connect(id)
    const sessionId = await session
    unseen.add(id)
    if (!(await answer(errand, { value: { sessionId } }))) await closeTab(id)
  } catch (reason) {
    await closeTab(id)
    throw reason
  } finally {
    stopNaming()
  }
}

const answer = ({ requestId }: AgentErrand, result: { value?: unknown; error?: string }) =>
  call("agents_bridge_answer", { requestId, ...result })

/** The host's own way to sign in, as the vault has it. */
const itsOwnWay = {}

const errands = {
  "agents://open-terminal": openTerminal,
  "agents://prepare-host": async (errand) => {
    await find(errand)
    await answer(errand, { value: itsOwnWay })
  },
  "agents://confirm-route": async (errand) => {
    await find(errand)
    await answer(errand, { value: true })
  },
} satisfies Partial<Record<keyof AgentEvents, (errand: AgentErrand) => Promise<unknown>>>

export function followErrands() {
  const stops = (Object.keys(errands) as (keyof typeof errands)[]).map((event) =>
    on(event, (errand: AgentErrand) =>
      errands[event](errand).catch((reason) => answer(errand, { error: String(reason) })),
    ),
  )
  stops.push(useWorkspace.subscribe(sweep))
  return () => {
    stops.forEach((stop) => stop())
    unseen.clear()
  }
}
