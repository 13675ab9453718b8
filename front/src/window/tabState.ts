import type { SessionTab } from "../backend"
import type { StateName } from "../ui/State"
import { useTransferNews } from "../sessions/files/transfers"
import { stateOf, useAsked } from "../workspace/paneState"
import { isRoot, panesOf, useWorkspace } from "../workspace/workspace"

/** The worst is first. */
const order: StateName[] = ["lost", "failed", "asks", "running", "stopped", "open"]
const words: Partial<Record<StateName, string>> = {
  lost: "disconnected",
  failed: "failed",
  asks: "needs input",
  stopped: "ended",
}

interface News {
  word: string
  /** The class of the word. */
  tone: string
  /** Takes the place of the session's state. */
  state?: StateName
}

/** What there is to know of a pane beside how its session fares. */
function newsOf(pane: SessionTab): News[] {
  if (pane.unsaved) return [{ word: "unsaved", tone: "unsaved", state: "unsaved" }]
  return isRoot(pane) ? [{ word: "as root", tone: "warns" }] : []
}

/** The state of a tab, which is the worst of its panes', with its word unless all is well. Then a pane may say more. */
export function useTabState(tab: SessionTab): Partial<News> {
  const tabs = useWorkspace(({ tabs }) => tabs)
  const isAsked = useAsked()
  const panes = panesOf(tab).map((id) => tabs[id] ?? tab)
  const transfers = useTransferNews(panes)
  const all = panes.map((pane) => stateOf(pane, isAsked))
  const state = order.find((state) => all.includes(state))
  const word = state && words[state]
  if (word) return { state, word, tone: state }
  return { ...(state && { state }), ...(panes.flatMap(newsOf)[0] ?? transfers) }
}
