import { create } from "zustand"

import type { SessionTab } from "../backend"
import { tabOf, panesOf, show } from "./workspace"

/** The last used pane of each tab. */
const usePanes = create<Record<string, string>>(() => ({}))

const among = (tab: SessionTab, last: string | undefined) =>
  last && panesOf(tab).includes(last) ? last : tab.id

/** The pane of a tab that has the focus. */
export const usePaneInUse = (tab: SessionTab) => usePanes((last) => among(tab, last[tab.id]))
export const paneInUse = (tab: SessionTab) => among(tab, usePanes.getState()[tab.id])

export const takePane = (pane: string) => usePanes.setState({ [tabOf(pane)]: pane })

/** Shows a pane of this window, and gives it the focus. */
export function showPane(pane: string) {
  takePane(pane)
  return show(tabOf(pane))
}
