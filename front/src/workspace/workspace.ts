import { create } from "zustand"

import {
  type NewTab,
  type PaneNode,
  type SessionState,
  type SessionTab,
  type SessionWindow,
  type TabUpdates,
  call,
  on,
  thisWindow,
} from "../backend"
import { holdKeys } from "../ui/heldKeys"
import { oneAtATime } from "../ui/oneAtATime"
import { until } from "../ui/stores"
import { plain } from "../ui/text"

const nothing: SessionState = { windows: {}, tabs: {}, version: -1 }

/** Windows, tabs and panes as the back end has last told them. Nobody else writes here. */
export const useWorkspace = create<SessionState>(() => nothing)

export const here = thisWindow()

const events = [
  "session-window-created",
  "session-window-closed",
  "session-window-type-set",
  "session-tab-created",
  "session-tab-updated",
  "session-tab-closed",
  "session-tab-moved",
  "session-tab-reordered",
  "session-active-tab-changed",
  "session-panes-changed",
] as const

/** Keeps up with the back end until the function that it gives is called. */
export function followWorkspace() {
  const stops = events.map((event) =>
    on(event, ({ version }) => {
      if (version > useWorkspace.getState().version) refresh()
    }),
  )
  refresh()
  return () => {
    stops.forEach((stop) => stop())
    useWorkspace.setState(nothing)
  }
}

/** Learns at once how things stand, for who can't wait until it's told. */
export const update = async () => useWorkspace.setState(await call("session_get_state"))

let elsewhere: Promise<unknown> = Promise.resolve()
const refresh = oneAtATime(() => elsewhere.then(update))

/** Tabs and panes that other windows have already, and that still show here. */
const leaving = new Set<string>()
export const isLeaving = (id: string) => leaving.has(id)

/** For what is about to show in another window: it stays here too until that has the keyboard. What is typed meanwhile
 *  would be for a neighbour. */
export function stayUntilElsewhere(id: string) {
  leaving.add(id)
  elsewhere = new Promise((resolve) => {
    window.addEventListener("blur", resolve, { once: true })
    setTimeout(resolve, 1500) // not every desktop gives a new window the keyboard
  })
  elsewhere.then(update).finally(() => leaving.delete(id))
}

const noWindow: SessionWindow = {
  id: here.id,
  label: here.id ? `detached-${here.id}` : "main",
  tabIds: [],
  activeTabId: null,
  createdAt: 0,
  windowType: "connection",
}

export const windowIn = (state: SessionState) => state.windows[here.id ?? "main"] ?? noWindow
export const thisWindowNow = () => windowIn(useWorkspace.getState())

export const tabNow = (id: string): SessionTab | undefined => useWorkspace.getState().tabs[id]

export const leaves = (node: PaneNode): string[] =>
  node.kind === "leaf" ? [node.tabId] : [...leaves(node.first), ...leaves(node.second)]

/** The tab itself, or all panes of a split one. */
export const panesOf = (tab: SessionTab) => (tab.panes ? leaves(tab.panes.root) : [tab.id])

/** What the strip calls a tab. */
export const titleOf = ({ panes, title }: SessionTab) => panes?.name ?? title

/** Which one it is of several tabs that have the same name: 2 for the second that was opened. */
export function numberOf(tab: SessionTab, all: readonly SessionTab[]): number {
  const same = all.filter((other) => other.type === tab.type && titleOf(other) === titleOf(tab))
  return same.sort((a, b) => a.createdAt - b.createdAt).indexOf(tab) + 1
}

/** What the desktop calls a window that shows a tab, or home. */
export const windowTitle = (tab?: SessionTab) => (tab ? `${plain(titleOf(tab))} – vostel` : "vostel")

/** Whether a pane shows a host as root sees it. */
export const isRoot = ({ metadata }: SessionTab) => metadata.privilegeMode === "elevated"

/** All panes of this window. */
export function panesHere(state: SessionState): SessionTab[] {
  const tabs = (ids: string[]) => ids.flatMap((id) => state.tabs[id] ?? [])
  return tabs(tabs(windowIn(state).tabIds).flatMap(panesOf))
}

/** The tab of the strip that shows a pane. */
export const tabOf = (paneId: string) =>
  Object.values(useWorkspace.getState().tabs).find(
    ({ panes }) => panes && leaves(panes.root).includes(paneId),
  )?.id ?? paneId

/** Shows a tab of this window, or home. What is typed from now on is for that. */
export const show = (tabId: string | null) =>
  holdKeys(call("session_set_active_tab", { windowId: here.id, tabId }).then(update))

/** Makes another thing of a tab that is shown. What is typed from now on is for that. */
export const turnInto = (tabId: string, updates: TabUpdates) =>
  holdKeys(call("session_update_tab", { tabId, updates }).then(update))

/** Opens a tab in this window, and shows it. */
export function openTab(config: NewTab): Promise<string> {
  const open = async () => {
    const { id } = await call("session_create_tab", { windowId: here.id, config })
    await show(id)
    return id
  }
  return holdKeys(open())
}

let changes: Promise<unknown> = Promise.resolve()

/** Changes what the back end keeps of a tab, for other windows and for pages that are drawn anew. Metadata that isn't
 *  given stays, also when several change it at a time. */
export function changeTab(tabId: string, { metadata, ...updates }: TabUpdates): Promise<unknown> {
  const change = async () => {
    const tab = await call("session_get_tab", { tabId })
    if (!tab) return
    const all = metadata && { metadata: { ...tab.metadata, ...metadata } }
    await call("session_update_tab", { tabId, updates: { ...updates, ...all } })
  }
  return (changes = changes.catch(() => {}).then(change))
}

/** Waits until the back end has said something. */
export const told = (test: (state: SessionState) => boolean) => until(useWorkspace, test)
