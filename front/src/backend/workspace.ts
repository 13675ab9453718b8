// Windows, tabs and panes as the back end keeps them. It alone changes them; pages draw what it says.
//
// Each change is sent to all windows as one or more events, whose "version" is one higher than that of the change
// before. A page calls `session_get_state` when it starts and whenever it has missed a version.

import type { ErrorKind } from "./contract"
import type { SessionEnd } from "./records"

export type TabType = "ssh" | "sftp" | "welcome" | "file-editor" | "settings" | "page"
/** Follows the tab's session automatically once the tab has a session's id. */
export type TabStatus = "connecting" | "connected" | "disconnected" | "error"
export type WindowType = "connection" | "file-editor" | "mixed"

export interface TabMetadata {
  hostname: string | null
  username: string | null
  port: number | null
  errorMessage: string | null
  errorKind: ErrorKind | null
  remoteHome: string | null
  currentDirectory: string | null
  localCurrentDirectory: string | null
  privilegeMode: string | null
  elevatedVia: string | null
  remotePath: string | null
  fileSessionId: string | null
  settingsSection: string | null
  page: string | null
  hostIcon: string | null
  /** The `SecretWanted` that the user is asked for when a session couldn't start, as JSON. */
  wanted: string | null
  /** Why its session isn't logged, for the user; empty once they have seen it. */
  logFailure: string | null
  /** What the user chose for this connection alone: a `ConnectAs`, as JSON. */
  connectAs: string | null
}

/** "row": side by side; "column": one above the other. `ratio` is the share of the first, 0.05 to 0.95. */
export type PaneNode =
  | { kind: "leaf"; tabId: string }
  | {
      kind: "split"
      id: string
      orientation: "row" | "column"
      ratio: number
      first: PaneNode
      second: PaneNode
    }

/** The panes of a tab that is split. The tab itself is one of the leaves. */
export interface PaneLayout {
  root: PaneNode
  /** Typed text goes to all panes. */
  broadcast: boolean
  name: string | null
}

export interface SessionTab {
  id: string
  title: string
  type: TabType
  status: TabStatus
  sshSessionId: string | null
  sftpSessionId: string | null
  hostId: string | null
  metadata: TabMetadata
  /** Seconds since 1970. */
  createdAt: number
  panes: PaneLayout | null
  /** It holds something that is saved nowhere else: see `session_keep_unsaved`. */
  unsaved: boolean
}

export interface SessionWindow {
  /** Null for the main window. */
  id: string | null
  /** "main", or "detached-" and the id. Events that concern one window name it so. */
  label: string
  /** In the order of the strip. Panes of a split tab aren't among them. */
  tabIds: string[]
  /** In the main window null stands for home. */
  activeTabId: string | null
  createdAt: number
  windowType: WindowType
}

export interface SessionState {
  /** By id; the main one is "main". */
  windows: Record<string, SessionWindow>
  tabs: Record<string, SessionTab>
  version: number
}

export interface NewTab {
  id?: string | null
  title: string
  tabType: TabType
  status: TabStatus
  hostId?: string | null
  sshSessionId?: string | null
  sftpSessionId?: string | null
  metadata: Partial<TabMetadata>
}

/** Missing members stay as they are. `metadata` is replaced as a whole. */
export interface TabUpdates {
  title?: string
  tabType?: TabType
  status?: TabStatus
  sshSessionId?: string
  sftpSessionId?: string
  hostId?: string
  metadata?: Partial<TabMetadata>
}

export type PaneSide = "left" | "right" | "top" | "bottom"

/** Where a tab or pane goes: beside a pane, along an edge of all panes, or in a pane's place. */
export type PanePlacement =
  { kind: "beside" | "edge"; target: string; side: PaneSide } | { kind: "swap"; target: string }

/** All in CSS pixels of the screen: `screenX` plus the distance in the page. */
export interface WindowBounds {
  x: number
  y: number
  width: number
  height: number
  tabBarHeight: number
  tabPositions: { tabId: string; x: number; width: number }[]
}

/** "#abc", "#aabbcc" or "#aabbccff". */
type Colour = string

export interface DetachTab {
  tabId: string
  fromWindowId?: string | null
  /** The pointer. */
  screenX: number
  screenY: number
  /** Where the pointer shall be in the new window. */
  tabOffsetX: number
  tabOffsetY: number
  /** Where it is in the tab, from the tab's left edge. */
  grabOffsetX: number
  windowWidth: number
  windowHeight: number
  windowType?: WindowType | null
  allowMixedTabs: boolean
  backgroundColor?: Colour | null
}

/** `windowId` is a window's id; the main window is null, "main" or left out. */
export interface Workspace {
  session_get_state(): SessionState
  session_get_window(args: { windowId?: string | null }): SessionWindow
  session_create_window(args: { windowType?: WindowType }): string
  /** Call it after each change of the window's size or tabs. The back end knows the window's position itself. */
  session_register_window_bounds(args: { windowId?: string | null; bounds: WindowBounds }): null

  session_get_tab(args: { tabId: string }): SessionTab | null
  /** The new tab becomes active only if the window has no active tab. */
  session_create_tab(args: { windowId?: string | null; config: NewTab }): SessionTab
  session_update_tab(args: { tabId: string; updates: TabUpdates }): SessionTab
  /** Closes a split tab with all its panes. Their sessions stay open. */
  session_close_tab(args: { tabId: string }): null
  session_move_tab(args: { tabId: string; toWindowId?: string | null; index?: number }): null
  session_reorder_tab(args: { windowId?: string | null; tabId: string; newIndex: number }): null
  session_set_active_tab(args: { windowId?: string | null; tabId: string | null }): null

  /** Keeps a tab's unsaved content for the next page that shows the tab, after a reload or a move to another window.
   *  The back end keeps it in memory until the tab is closed. Call it without pieces once everything is saved. */
  session_keep_unsaved(args: { tabId: string; pieces: string[] }): null
  /** Adds a piece to the unsaved content. */
  session_add_unsaved(args: { tabId: string; piece: string }): null
  session_get_unsaved(args: { tabId: string }): string[]

  session_split_pane(args: {
    tabId: string
    orientation: "row" | "column"
    newFirst?: boolean
    config: NewTab
  }): SessionTab
  session_place_pane(args: { tabId: string; placement: PanePlacement }): null
  session_move_pane_to_tab(args: { tabId: string; toWindowId?: string | null; index?: number }): null
  session_close_pane(args: { tabId: string }): null
  session_set_pane_name(args: { tabId: string; name: string | null }): null
  session_set_pane_broadcast(args: { tabId: string; enabled: boolean }): null
  session_set_pane_ratio(args: { tabId: string; splitId: string; ratio: number }): null

  /**
   * Starts to drag a tab out of its window. While the tab is over its own window, the page moves it with the commands
   * above. When it leaves the window, the page calls `drag_detach_tab`. The back end then follows the pointer until the
   * button is released, and sends "drag-end". A window's only tab drags the whole window: for that, the page calls
   * `drag_start` with `singleTabWindow` and nothing else.
   *
   * Where the pointer can't be followed (on Wayland without X11), the new window opens immediately, and the desktop
   * places it.
   */
  drag_start(args: {
    tabId: string
    fromWindowId?: string | null
    cursorX: number
    cursorY: number
    grabOffsetX: number
    allowMixedTabs: boolean
    singleTabWindow: boolean
    tabOffsetX?: number
    tabOffsetY?: number
  }): null
  /** Returns the new window's id. */
  drag_detach_tab(args: { input: DetachTab }): string
  /** Stops dragging. The tab stays in its new window. */
  drag_cancel(): null
  /** Says what a drop would do now. Only counts from the window whose panes the tab is over. */
  drag_set_pane_placement(args: { placement: PanePlacement | null }): null

  /** Opens the window that `session_create_window` has created, whose id is passed as `tabId`. The title stays until
   *  the page sets its own. */
  create_detached_window(args: { tabId: string; backgroundColor?: Colour; title?: string }): string
  /** Closes a detached window whose last tab is gone, without asking. When the user closes a window, call
   *  "window.close". */
  close_detached_window(): null
  focus_detached_window(args: { windowId: string }): null
  show_main_window(): null
  /** Asks the desktop to point the user to this window, unless one of ours has the focus. */
  ask_for_attention(): null
  /** Reports that a page with `spare=1` in its address is ready to show a tab. */
  spare_window_ready(): null
}

/** Sent to all windows with the number of the change. */
type Versioned<T> = T & { version: number }

export interface WorkspaceEvents {
  "session-window-created": Versioned<{ window: SessionWindow }>
  "session-window-closed": Versioned<{ windowId: string; tabIds: string[] }>
  "session-window-type-set": Versioned<{ window: SessionWindow }>
  "session-tab-created": Versioned<{ tab: SessionTab; windowId: string | null }>
  "session-tab-updated": Versioned<{ tab: SessionTab }>
  /** Without a `windowId` for panes that are closed with their tab. */
  "session-tab-closed": Versioned<{ tabId: string; windowId?: string | null }>
  "session-tab-moved": Versioned<{
    tabId: string
    fromWindowId: string | null
    toWindowId: string | null
    index: number | null
  }>
  "session-tab-reordered": Versioned<{ windowId: string | null; tabId: string; newIndex: number }>
  "session-active-tab-changed": Versioned<{ windowId: string | null; tabId: string | null }>
  /** All changed records, in their current state. */
  "session-panes-changed": Versioned<{
    windows: SessionWindow[]
    tabs: SessionTab[]
    removedTabIds: string[]
  }>

  // A tab from another window hovers over this one's strip (ghost) or panes. `windowX` and `windowY` are the
  // pointer in this window. Only this window gets them.
  "drag-ghost-enter": Hover & { tabData: SessionTab; insertIndex: number | null; grabOffsetX: number }
  "drag-ghost-update": Hover & { insertIndex: number | null }
  "drag-ghost-exit": { targetWindow: string }
  "drag-pane-enter": Hover & { tabData: SessionTab }
  "drag-pane-update": Hover
  "drag-pane-exit": { targetWindow: string; dropped: boolean; tabId: string | null }
  /** Sent to all windows. */
  "drag-end": {
    applied: boolean
    cancelled: boolean
    dropTarget: { windowId: string | null; isOverTabBar: boolean; insertIndex: number | null } | null
  }
  /** The spare window is in use from now on, and should load its tabs. */
  "spare-adopted": null

  /**
   * The saved output of a terminal, with the modes that are still on. Sent to the page that called
   * `ssh_get_session_history` with `asEvent`, in order with "ssh-data-…": it contains all output sent before it, and
   * the next "ssh-data-…" continues it. The host has already received the screen's responses to this output, so the
   * page must not send them again. Once the output is drawn, the page calls `ssh_ack_output` with 0 bytes.
   *
   * An empty "ssh-data-…" means that output was left out because the page was too slow. The page then asks for the
   * history.
   */
  [history: `ssh-history-${string}`]: Uint8Array
  /** The sessions of terminals in which a program is running that closing them would stop. Sent to each new listener
   *  immediately. */
  "ssh-sessions-running": string[]
}

interface Hover {
  /** This window's label. */
  targetWindow: string
  windowX: number
  windowY: number
}

/** Other window operations. */
export interface WindowOperations {
  /** Sends an event to the page of the window with this label. The page receives it like an event of the back end. */
  "event.emit_to"(args: { target: string; event: string; payload?: unknown }): null
  /** Copies a secret. Clipboard managers are asked not to save it, and locking the vault removes it. */
  "clipboard-manager.write_secret"(args: { text: string }): null
}

/** What a redrawn terminal needs besides the history event. */
export interface TerminalHistory {
  ssh_get_session_history(args: { sessionId: string; asEvent: true }): {
    chunks: []
    ended: SessionEnd | null
  }
}

/** Which window this page is in, and how it came to be there. */
export function thisWindow() {
  const address = new URLSearchParams(location.search)
  return {
    /** Null in the main window. */
    id: address.get("window"),
    /** It's kept ready for a tab that will be dragged out: it shows nothing and waits for "spare-adopted". */
    spare: address.has("spare"),
    /** It stays hidden until the back end shows it. */
    hidden: address.has("startHidden"),
    /** The previous page's process crashed, so typed text may be lost. */
    revived: address.has("revived"),
    /** The vault was locked, and must not open automatically. */
    locked: address.has("locked"),
  }
}
