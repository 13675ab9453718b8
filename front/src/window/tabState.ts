import type { SessionTab, TabStatus } from "../backend"
import type { StateName } from "../ui/State"
import { useQuestions } from "../ui/questions"
import { isRoot, panesOf, useWorkspace } from "../workspace/workspace"

const states: Record<TabStatus, StateName> = {
  connecting: "running",
  connected: "open",
  disconnected: "stopped",
  error: "lost",
}

/** The worst is first. */
const order: StateName[] = ["lost", "failed", "asks", "running", "stopped", "open"]
const words: Partial<Record<StateName, string>> = {
  lost: "disconnected",
  failed: "failed",
  asks: "needs input",
  stopped: "ended",
}

/** What has never been there isn't lost. */
const neverWas = ({ type, metadata }: SessionTab) =>
  type === "ssh"
    ? !!metadata.errorMessage
    : type === "sftp" && !metadata.remoteHome && !metadata.fileSessionId

/** How the session of a pane fares, if it's there to have one. */
function stateOf(pane: SessionTab): StateName[] {
  if (pane.type === "welcome") return []
  const isOver = pane.status === "disconnected" || pane.status === "error"
  return [isOver && neverWas(pane) ? "failed" : states[pane.status]]
}

/** What there is to know of a pane beside how its session fares. Without a state it's a warning. */
function moreOf(pane: SessionTab): { word: string; state?: StateName }[] {
  if (pane.unsaved) return [{ word: "unsaved", state: "unsaved" }]
  return isRoot(pane) ? [{ word: "as root" }] : []
}

/** The state of a tab, which is the worst of its panes', with its word unless all is well. Then a pane may say more. */
export function useTabState(tab: SessionTab) {
  const tabs = useWorkspace(({ tabs }) => tabs)
  const { questions } = useQuestions()
  const panes = panesOf(tab).map((id) => tabs[id] ?? tab)
  const all = panes.flatMap((pane) =>
    questions.some(({ place }) => place === pane.id) ? "asks" : stateOf(pane),
  )
  const state = order.find((state) => all.includes(state))
  const word = state && words[state]
  const more = word ? undefined : panes.flatMap(moreOf)[0]
  return { state: more?.state ?? state, word: more?.word ?? word, warns: !!more && !more.state }
}
