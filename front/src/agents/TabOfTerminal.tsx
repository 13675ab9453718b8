import { type SessionState, call } from "../backend"
import { plain } from "../ui/text"
import { useAction } from "../ui/useAction"
import { showPane } from "../workspace/paneInUse"
import { leaves, numberOf, titleOf, useWorkspace } from "../workspace/workspace"
import { useAgents } from "./store"

/** Returns the tab that shows a session, with its name as in the tab strip: "box (2)". */
export function tabShowing({ tabs, windows }: SessionState, sessionId: string | undefined) {
  const pane = Object.values(tabs).find(({ sshSessionId }) => sshSessionId && sshSessionId === sessionId)
  if (!pane) return null
  const shows = (id: string) =>
    id === pane.id || (!!tabs[id]?.panes && leaves(tabs[id].panes.root).includes(pane.id))
  const window = Object.values(windows).find(({ tabIds }) => tabIds.some(shows))
  const all = window?.tabIds.flatMap((id) => tabs[id] ?? []) ?? []
  const tab = all.find(({ id }) => shows(id))
  if (!window || !tab) return null
  const number = numberOf(tab, all)
  const name = plain(titleOf(tab), 60) + (number > 1 ? ` (${number})` : "")
  return { name, pane: pane.id, tab: tab.id, window: window.id }
}

/** Shows the name of an agent's tab, with a button that opens it. The host's name isn't enough, as a host may have
 *  several tabs. */
export function TabOfTerminal({ terminalId }: { terminalId: string }) {
  const terminals = useAgents(({ state }) => state?.terminals)
  const workspace = useWorkspace()
  const { run, error } = useAction()
  const sessionId = terminals?.find((terminal) => terminal.terminalId === terminalId)?.sessionId
  const place = tabShowing(workspace, sessionId)
  if (!place) return null
  const show = async () => {
    if (!place.window) return showPane(place.pane)
    await call("session_set_active_tab", { windowId: place.window, tabId: place.tab })
    await call("focus_detached_window", { windowId: place.window })
  }
  return (
    <>
      <dt>Tab</dt>
      <dd className="tab-of-terminal">
        {place.name}
        <button type="button" onClick={() => run(show)}>
          Show
        </button>
        {error && <span role="alert">{error}</span>}
      </dd>
    </>
  )
}
