import { create } from "zustand"

import {
  type NewTab,
  type PaneNode,
  type SessionState,
  type SessionTab,
  type SessionWindow,
  type TabStatus,
  type TabType,
  type TabUpdates,
  call,
  on,
  thisWindow,
} from "../backend"
import { holdKeys } from "../ui/heldKeys"
import { oneAtATime } from "../ui/oneAtATime"
import { closeQuestionsOf } from "../ui/questions"
import { plain } from "../ui/text"

const nothing: SessionState = { windows: {}, tabs: {}, version: -1 }

/** Windows, tabs and panes as the back end last reported them. Only this file changes them. */
export const useWorkspace = create<SessionState>(() => nothing)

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

/** Follows the back end's changes. Returns a function that stops it. */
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

/** Loads the current state immediately, for callers that can't wait for the next event. */
export const update = async () => useWorkspace.setState(await call("session_get_state"))

const refresh = oneAtATime(update)

const noWindow: SessionWindow = {
  id: thisWindow.id,
  label: thisWindow.id ? `detached-${thisWindow.id}` : "main",
  tabIds: [],
  activeTabId: null,
  createdAt: 0,
  windowType: "connection",
}

export const windowIn = (state: SessionState) => state.windows[thisWindow.id ?? "main"] ?? noWindow
export const windowNow = () => windowIn(useWorkspace.getState())

export const tabNow = (id: string): SessionTab | undefined => useWorkspace.getState().tabs[id]

export const leaves = (node: PaneNode): string[] =>
  node.kind === "leaf" ? [node.tabId] : [...leaves(node.first), ...leaves(node.second)]

/** The tree of a tab's panes. */
export const rootOf = ({ id, panes }: SessionTab): PaneNode => panes?.root ?? { kind: "leaf", tabId: id }

/** The tab itself, or all panes of a split tab. */
export const panesOf = (tab: SessionTab) => leaves(rootOf(tab))

const paneTypes: readonly TabType[] = ["ssh", "sftp", "welcome"]
export const mostPanes = 16

export const canBePane = ({ type }: SessionTab) => paneTypes.includes(type)

/** Whether a tab, with all its panes, can join the panes of another one. */
export function canJoin(tab: SessionTab, other: SessionTab) {
  const panes = [...panesOf(tab), ...panesOf(other)].flatMap((id) => tabNow(id) ?? [])
  return panes.length <= mostPanes && panes.every(canBePane)
}

/** The title of a tab in the strip. */
export const titleOf = ({ panes, title }: SessionTab) => panes?.name ?? title

/** Tells tabs with the same title apart: 2 for the second that was opened. */
export function numberOf(tab: SessionTab, all: readonly SessionTab[]): number {
  const same = all.filter((other) => other.type === tab.type && titleOf(other) === titleOf(tab))
  return same.sort((a, b) => a.createdAt - b.createdAt).indexOf(tab) + 1
}

/** The window's title while it shows a tab, or home. */
export const windowTitle = (tab?: SessionTab) => (tab ? `${plain(titleOf(tab))} – vostel` : "vostel")

/** Whether a pane with this status has to reconnect first. */
export const isOffline = (status?: TabStatus) => status === "error" || status === "disconnected"

/** Whether a pane browses a host's files as root. */
export const isRoot = ({ metadata }: SessionTab) => metadata.privilegeMode === "elevated"

/** All panes of this window. */
export function panesHere(state: SessionState): SessionTab[] {
  const tabs = (ids: string[]) => ids.flatMap((id) => state.tabs[id] ?? [])
  return tabs(tabs(windowIn(state).tabIds).flatMap(panesOf))
}

/** Calls the listener with each pane that leaves this window, because it's closed or moves to another one. */
const onPaneGone = (listener: (pane: string) => void) =>
  useWorkspace.subscribe((state, before) => {
    const here = new Set(panesHere(state).map(({ id }) => id))
    for (const { id } of panesHere(before)) if (!here.has(id)) listener(id)
  })

onPaneGone(closeQuestionsOf)

/** Creates a store with what is known of each pane of this window. */
export function storeByPane<Entry>() {
  const store = create<Record<string, Entry>>(() => ({}))
  onPaneGone((pane) => store.setState(({ [pane]: _gone, ...others }) => others, true))
  return store
}

/** The tab of the strip that shows a pane. */
export const tabOf = (paneId: string) =>
  Object.values(useWorkspace.getState().tabs).find(
    ({ panes }) => panes && leaves(panes.root).includes(paneId),
  )?.id ?? paneId

/** Shows a tab of this window, or home. Text that is typed from now on goes there. */
export const show = (tabId: string | null) =>
  holdKeys(call("session_set_active_tab", { windowId: thisWindow.id, tabId }).then(update))

/** Turns a visible tab into something else. Text that is typed from now on goes there. */
export const turnInto = (tabId: string, updates: TabUpdates) =>
  holdKeys(call("session_update_tab", { tabId, updates }).then(update))

/** Chooses whether a tab types into all its panes. Text that is typed from now on goes where this says. */
export const typeInAll = (tabId: string, enabled: boolean) =>
  holdKeys(call("session_set_pane_broadcast", { tabId, enabled }).then(update))

const createTab = (config: NewTab) => call("session_create_tab", { windowId: thisWindow.id, config })

/** Opens a tab in this window, and shows it. */
export function openTab(config: NewTab): Promise<string> {
  const open = async () => {
    const { id } = await createTab(config)
    await show(id)
    return id
  }
  return holdKeys(open())
}

/** Opens a tab in this window behind the one that the user is working in. */
export const openBehind = async (config: NewTab) => (await createTab(config)).id

/** Changes a tab in the back end, which other windows and reloaded pages read. Missing members stay as they are, also
 *  those of the metadata. */
export const changeTab = (tabId: string, { metadata, ...updates }: TabUpdates) =>
  call("session.change_tab", { tabId, updates, metadata: metadata ?? {} })
