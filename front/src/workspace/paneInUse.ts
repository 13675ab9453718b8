import { type SessionTab, call } from "../backend"
import { panesOf, show, storeByPane, tabNow, tabOf } from "./workspace"

/** The order in which panes were last used, as far as this page knows. The back end keeps the last pane of each tab for
 *  the next page. */
const useOrder = storeByPane<number>()
let uses = 0

function lastUsed(tab: SessionTab, order: Record<string, number>): string {
  const at = (pane: string) => order[pane] ?? (pane === tab.panes?.inUse ? 0 : -1)
  return panesOf(tab).reduce((last, pane) => (at(pane) > at(last) ? pane : last), tab.id)
}

/** The pane of a tab that has the focus. If that closes, it's the one that was used before. */
export const usePaneInUse = (tab: SessionTab) => useOrder((order) => lastUsed(tab, order))
export const paneInUse = (tab: SessionTab) => lastUsed(tab, useOrder.getState())

export function takePane(pane: string) {
  const tab = tabNow(tabOf(pane))
  const isNew = tab?.panes && (pane !== paneInUse(tab) || pane !== tab.panes.inUse)
  // A new page knows the pane before it only from the back end, which now forgets it.
  useOrder.setState({ ...(tab && { [paneInUse(tab)]: uses }), [pane]: ++uses })
  if (isNew) call("session.use_pane", { tabId: pane }).catch(() => {}) // closed meanwhile
}

/** Shows a pane of this window, and gives it the focus. */
export function showPane(pane: string) {
  takePane(pane)
  return show(tabOf(pane))
}
