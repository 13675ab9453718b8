import type {
  NewTab,
  PaneNode,
  PanePlacement,
  SessionState,
  SessionTab,
  SessionWindow,
  TabMetadata,
} from "../src/backend"
import type { Answers, Emit } from "./part"

// Simulates the back end's windows, tabs and panes, as far as one page can see them.

const main: SessionWindow = {
  id: null,
  label: "main",
  tabIds: [],
  activeTabId: null,
  createdAt: 0,
  windowType: "connection",
}
export const state: SessionState = { windows: { main }, tabs: {}, version: 0 }

export const noMetadata: TabMetadata = {
  hostname: null,
  username: null,
  port: null,
  errorMessage: null,
  errorKind: null,
  remoteHome: null,
  currentDirectory: null,
  localCurrentDirectory: null,
  privilegeMode: null,
  elevatedVia: null,
  remotePath: null,
  fileSessionId: null,
  settingsSection: null,
  wanted: null,
  logFailure: null,
  connectAs: null,
  forwards: null,
  page: null,
  hostIcon: null,
  server: null,
}

const windowOf = (id: string | null | undefined) => state.windows[id ?? "main"]!
const leaves = (node: PaneNode): string[] =>
  node.kind === "leaf" ? [node.tabId] : [...leaves(node.first), ...leaves(node.second)]
const hostOf = (id: string) =>
  Object.values(state.tabs).find(({ panes }) => panes && leaves(panes.root).includes(id)) ?? state.tabs[id]!
const rootOf = (tab: SessionTab): PaneNode => tab.panes?.root ?? { kind: "leaf", tabId: tab.id }

function build({ id, tabType, metadata, ...rest }: NewTab): SessionTab {
  const tab: SessionTab = {
    sshSessionId: null,
    sftpSessionId: null,
    hostId: null,
    ...(rest as object),
    title: rest.title,
    status: rest.status,
    id: id ?? crypto.randomUUID(),
    type: tabType,
    metadata: { ...noMetadata, ...metadata },
    createdAt: Math.floor(Date.now() / 1000),
    panes: null,
    unsaved: false,
    silent: false,
  }
  return (state.tabs[tab.id] = tab)
}

/** Returns the tree with a leaf replaced by another node. Without one, the leaf's neighbor fills its space. */
function replace(tree: PaneNode, id: string, node: PaneNode | null): PaneNode | null {
  if (tree.kind === "leaf") return tree.tabId === id ? node : tree
  const first = replace(tree.first, id, node)
  const second = replace(tree.second, id, node)
  return first && second ? { ...tree, first, second } : (first ?? second)
}

function split(old: PaneNode, added: PaneNode, side: string): PaneNode {
  const before = side === "left" || side === "top"
  return {
    kind: "split",
    id: crypto.randomUUID(),
    orientation: side === "left" || side === "right" ? "row" : "column",
    ratio: 0.5,
    first: before ? added : old,
    second: before ? old : added,
  }
}

/** Sets the panes of a tab. If the tab itself is no longer one of them, the first pane replaces it in the strip. */
function lay(host: SessionTab, root: PaneNode) {
  const ids = leaves(root)
  const next = ids.includes(host.id) ? host : state.tabs[ids[0]!]!
  const { broadcast = false, name = null, inUse = null } = host.panes ?? {}
  host.panes = null
  next.panes = root.kind === "leaf" ? null : { root, broadcast, name, inUse }
  for (const window of Object.values(state.windows)) {
    window.tabIds = window.tabIds.map((id) => (id === host.id ? next.id : id))
    if (window.activeTabId === host.id) window.activeTabId = next.id
  }
}

function leave(id: string) {
  for (const window of Object.values(state.windows)) {
    window.tabIds = window.tabIds.filter((other) => other !== id)
    if (window.activeTabId === id) window.activeTabId = window.tabIds[0] ?? null
  }
}

function enter(id: string, windowId: string | null | undefined, index = Infinity) {
  const window = windowOf(windowId)
  window.tabIds.splice(index, 0, id)
  window.activeTabId = id
}

function place(id: string, placement: PanePlacement) {
  const host = hostOf(placement.target)
  const tab = state.tabs[id]!
  const inside = hostOf(id) === host && host.id !== id
  const node = inside ? ({ kind: "leaf", tabId: id } as const) : rootOf(tab)
  const target = { kind: "leaf", tabId: placement.target } as const
  const rest = inside ? replace(rootOf(host), id, null)! : rootOf(host)
  leave(id)
  if (!inside) tab.panes = null
  if (placement.kind === "edge") lay(host, split(rest, node, placement.side))
  else if (placement.kind === "beside")
    lay(host, replace(rest, placement.target, split(target, node, placement.side))!)
}

const changes: Answers = {
  session_create_tab({ windowId, config }) {
    const tab = build(config)
    windowOf(windowId).tabIds.push(tab.id)
    return tab
  },
  session_update_tab({ tabId, updates: { tabType, metadata, ...rest } }) {
    const tab = state.tabs[tabId]
    if (!tab) throw `Tab '${tabId}' not found.`
    Object.assign(
      tab,
      rest,
      tabType && { type: tabType },
      metadata && { metadata: { ...noMetadata, ...metadata } },
    )
    return tab
  },
  "session.change_tab"({ tabId, updates, metadata }) {
    const tab = state.tabs[tabId]
    if (tab) Object.assign(tab, updates, { metadata: { ...tab.metadata, ...metadata } })
  },
  session_close_tab({ tabId }) {
    leaves(rootOf(state.tabs[tabId]!)).forEach((id) => delete state.tabs[id])
    leave(tabId)
  },
  session_close_pane({ tabId }) {
    const host = hostOf(tabId)
    lay(host, replace(rootOf(host), tabId, null)!)
    delete state.tabs[tabId]
  },
  "session.end_tab": (args) => changes.session_close_tab!(args),
  "session.end_pane": (args) => changes.session_close_pane!(args),
  session_reorder_tab({ windowId, tabId, newIndex }) {
    const window = windowOf(windowId)
    window.tabIds = window.tabIds.filter((id) => id !== tabId)
    window.tabIds.splice(newIndex, 0, tabId)
  },
  session_move_tab({ tabId, toWindowId, index }) {
    leave(tabId)
    enter(tabId, toWindowId, index)
  },
  session_set_active_tab: ({ windowId, tabId }) => void (windowOf(windowId).activeTabId = tabId),
  session_split_pane({ tabId, orientation, newFirst, config }) {
    const tab = build(config)
    const side = orientation === "row" ? (newFirst ? "left" : "right") : newFirst ? "top" : "bottom"
    place(tab.id, { kind: "beside", target: tabId, side })
    return tab
  },
  session_place_pane: ({ tabId, placement }) => place(tabId, placement),
  session_move_pane_to_tab({ tabId, toWindowId, index }) {
    const host = hostOf(tabId)
    lay(host, replace(rootOf(host), tabId, null)!)
    enter(tabId, toWindowId, index)
  },
  "session.use_pane": ({ tabId }) => void (hostOf(tabId).panes!.inUse = tabId),
  session_set_pane_name: ({ tabId, name }) => void (hostOf(tabId).panes!.name = name),
  session_set_pane_broadcast: ({ tabId, enabled }) => void (hostOf(tabId).panes!.broadcast = enabled),
  session_set_pane_ratio({ tabId, splitId, ratio }) {
    const set = (node: PaneNode) => {
      if (node.kind === "leaf") return
      if (node.id === splitId) node.ratio = Math.min(Math.max(ratio, 0.05), 0.95)
      set(node.first)
      set(node.second)
    }
    set(rootOf(hostOf(tabId)))
  },
}

/** The commands. The page is notified of every change by the same event. */
export const workspace = (emit: Emit): Answers => ({
  session_get_state: () => state,
  session_get_window: ({ windowId }) => windowOf(windowId),
  "window.losses": ({ tabIds }) =>
    Object.values(state.tabs)
      .filter(({ id, unsaved }) => unsaved && (tabIds?.includes(id) ?? true))
      .map(({ title }) => `Your unsaved changes to ${title} will be lost.`),
  ...Object.fromEntries(
    Object.entries(changes).map(([name, change]) => [
      name,
      (args: object) => {
        const answer = change(args)
        emit("session-tab-updated", { version: ++state.version })
        return answer
      },
    ]),
  ),
})

/** Updates the tab of a session that has opened or ended. */
export function follow(sessionId: string, status: SessionTab["status"], metadata: Partial<TabMetadata> = {}) {
  for (const tab of Object.values(state.tabs)) {
    if (![tab.sshSessionId, tab.sftpSessionId, tab.metadata.fileSessionId].includes(sessionId)) continue
    tab.status = status
    Object.assign(tab.metadata, metadata)
  }
  state.version++
}
