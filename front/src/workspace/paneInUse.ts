import { type SessionTab, call } from "../backend"
import { panesOf, show, storeByPane, tabNow, tabOf } from "./workspace"

/** The last used pane of each tab, as far as this page knows. The back end keeps it for the next page. */
const usePanes = storeByPane<string>()

const among = (tab: SessionTab, last: string | undefined) =>
  [last, tab.panes?.inUse].find((pane) => pane && panesOf(tab).includes(pane)) ?? tab.id

/** The pane of a tab that has the focus. */
export const usePaneInUse = (tab: SessionTab) => usePanes((last) => among(tab, last[tab.id]))
export const paneInUse = (tab: SessionTab) => among(tab, usePanes.getState()[tab.id])

export function takePane(pane: string) {
  const tab = tabOf(pane)
  const { panes } = tabNow(tab) ?? {}
  const isNew = pane !== usePanes.getState()[tab] || pane !== panes?.inUse
  usePanes.setState({ [tab]: pane })
  if (panes && isNew) call("session.use_pane", { tabId: pane }).catch(() => {}) // closed meanwhile
}

/** Shows a pane of this window, and gives it the focus. */
export function showPane(pane: string) {
  takePane(pane)
  return show(tabOf(pane))
}
