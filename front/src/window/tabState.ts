import type { SessionTab, TabStatus } from "../backend"
import type { StateName } from "../ui/State"
import { useQuestions } from "../ui/questions"
import { useNotices } from "../sessions/terminal/notices"
import { type Said, useSaid } from "./said"
import { panesOf, useWorkspace } from "./workspace"

const states: Record<TabStatus, StateName> = {
  connecting: "running",
  connected: "open",
  disconnected: "stopped",
  error: "lost",
}

/** The worst is first. */
const order: StateName[] = ["lost", "failed", "asks", "running", "stopped", "open"]
const words: Partial<Record<StateName, string>> = {
  lost: "lost",
  failed: "failed",
  asks: "asks",
  stopped: "ended",
}

const unsaved: Said = { word: "not saved", state: "unsaved" }

/** The state of a tab, which is the worst of its panes', with its word unless all is well. Then a pane may say more. */
export function useTabState(tab: SessionTab) {
  const tabs = useWorkspace(({ tabs }) => tabs)
  const notices = useNotices()
  const { questions } = useQuestions()
  const said = useSaid()
  const panes = panesOf(tab)
  const all = panes.map((id) => {
    if (questions.some(({ place }) => place === id)) return "asks"
    const { status, type, metadata } = tabs[id] ?? tab
    const over = status === "disconnected" || status === "error"
    // Files that have never been there aren't lost.
    const failed = type === "sftp" && !metadata.remoteHome && !metadata.fileSessionId && "failed"
    return (over && (notices[id]?.at(-1)?.state ?? failed)) || states[status]
  })
  const state = order.find((state) => all.includes(state))!
  const more = words[state]
    ? undefined
    : panes.flatMap((id) => (tabs[id]?.unsaved ? unsaved : (said[id] ?? [])))[0]
  return { state: more?.state ?? state, word: more?.word ?? words[state], warns: !!more && !more.state }
}
