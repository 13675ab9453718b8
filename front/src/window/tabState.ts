import { useAgents } from "../agents/store"
import type { AgentTerminalInfo, SessionTab } from "../backend"
import type { StateName } from "../ui/State"
import { isAgents } from "../sessions/terminal/AgentTyping"
import { useTransferNews } from "../sessions/files/transfers"
import { useBells } from "../workspace/bells"
import { stateOf, useAsked } from "../workspace/paneState"
import { isRoot, panesOf, useWorkspace } from "../workspace/workspace"

/** Worst first. */
const order: StateName[] = ["lost", "failed", "asks", "waiting", "running", "stopped", "open"]
const words: Partial<Record<StateName, string>> = {
  lost: "disconnected",
  failed: "failed",
  asks: "needs input",
  waiting: "not responding",
  stopped: "ended",
}

interface News {
  word: string
  /** The class of the word. */
  tone: string
  /** Replaces the session's state. */
  state?: StateName
}

/** Returns what to show of a pane besides the state of its session. */
function newsOf(
  pane: SessionTab,
  rung: readonly string[],
  agentTerminals: readonly AgentTerminalInfo[],
): News[] {
  if (rung.includes(pane.id)) return [{ word: "bell", tone: "rang", state: "rang" }]
  if (pane.unsaved) return [{ word: "unsaved", tone: "unsaved", state: "unsaved" }]
  if (isRoot(pane)) return [{ word: "as root", tone: "warns" }]
  if (pane.metadata.logFailure !== null) return [{ word: "not logged", tone: "warns" }]
  const ofAgent = agentTerminals.some(
    (terminal) => terminal.sessionId === pane.sshSessionId && isAgents(terminal),
  )
  return ofAgent ? [{ word: "AI agent", tone: "" }] : []
}

const none: AgentTerminalInfo[] = []

/** The state of tabs, which is the worst of their panes', with its word unless all is well. Then a pane may say more. */
export function useTabState(...shown: SessionTab[]): Partial<News> {
  const tabs = useWorkspace(({ tabs }) => tabs)
  const isAsked = useAsked()
  const { rung } = useBells()
  const agentTerminals = useAgents(({ state }) => state?.terminals ?? none)
  const panes = shown.flatMap((tab) => panesOf(tab).map((id) => tabs[id] ?? tab))
  const transfers = useTransferNews(panes)
  const all = panes.map((pane) => stateOf(pane, isAsked))
  const state = order.find((state) => all.includes(state))
  const word = state && words[state]
  if (word) return { state, word, tone: state }
  return {
    ...(state && { state }),
    ...(panes.flatMap((pane) => newsOf(pane, rung, agentTerminals))[0] ?? transfers),
  }
}
