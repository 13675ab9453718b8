// Windows, tabs and panes as the back end keeps them. It alone changes them; pages draw what it says.
//
// Each change comes to all windows as one event or more, with a "version" that is one higher than the one
// before. A page asks `session_get_state` when it begins and whenever a version is missing.

import type { ErrorKind } from "./contract"
import type { SessionEnd } from "./records"

export type TabType = "ssh" | "sftp" | "welcome" | "file-editor" | "settings" | "page"
/** Follows the tab's session by itself as soon as the tab has a session's id. */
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
  /** Of a session that couldn't begin: the `SecretWanted` that its user is asked for, as JSON. */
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
  /** What is typed goes to all of them. */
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

/** What isn't given stays; `metadata` is replaced whole. */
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
  /** Needed after each change of the size or of the tabs. Where the window stands is known without it. */
  session_register_window_bounds(args: { windowId?: string | null; bounds: WindowBounds }): null

  session_get_tab(args: { tabId: string }): SessionTab | null
  /** Becomes the active tab only of a window that has none. */
  session_create_tab(args: { windowId?: string | null; config: NewTab }): SessionTab
  session_update_tab(args: { tabId: string; updates: TabUpdates }): SessionTab
  /** Of a tab that is split: with its panes. The sessions stay. */
  session_close_tab(args: { tabId: string }): null
  session_move_tab(args: { tabId: string; toWindowId?: string | null; index?: number }): null
  session_reorder_tab(args: { windowId?: string | null; tabId: string; newIndex: number }): null
  session_set_active_tab(args: { windowId?: string | null; tabId: string | null }): null

  /** What a tab holds that is saved nowhere else, for the page that shows it next: pages are reloaded, and tabs move.
   *  The back end keeps it in memory until the tab is closed. Without pieces all is saved. */
  session_keep_unsaved(args: { tabId: string; pieces: string[] }): null
  /** One more piece of it. */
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
   * Dragging a tab out of its window. Inside its own strip, and into panes of its own window, the page moves it
   * with the commands above. When it leaves the window, the page calls `drag_detach_tab`; the back end then
   * follows the pointer until the button is released, and says "drag-end". Of a window with one tab the window
   * itself is dragged: `drag_start` with `singleTabWindow`, and nothing else.
   *
   * Where the pointer can't be followed (Wayland alone), the new window opens at once, where the desktop puts it.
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
  /** Gives the new window's id. */
  drag_detach_tab(args: { input: DetachTab }): string
  /** The tab stays where it is, in a window of its own. */
  drag_cancel(): null
  /** What a drop would do now. Only the window over whose panes the tab hovers is heard. */
  drag_set_pane_placement(args: { placement: PanePlacement | null }): null

  /** Opens a real window for a window of `session_create_window`; its id goes in as `tabId`. It has the
   *  title until its page gives it one. */
  create_detached_window(args: { tabId: string; backgroundColor?: Colour; title?: string }): string
  /** At once, without a question: for a detached window whose last tab has gone. "window.close" is for users. */
  close_detached_window(): null
  focus_detached_window(args: { windowId: string }): null
  show_main_window(): null
  /** For a page with `spare=1` in its address, once it could show a tab. */
  spare_window_ready(): null
}

/** Goes to all windows with the number of the change. */
type Versioned<T> = T & { version: number }

export interface WorkspaceEvents {
  "session-window-created": Versioned<{ window: SessionWindow }>
  "session-window-closed": Versioned<{ windowId: string; tabIds: string[] }>
  "session-window-type-set": Versioned<{ window: SessionWindow }>
  "session-tab-created": Versioned<{ tab: SessionTab; windowId: string | null }>
  "session-tab-updated": Versioned<{ tab: SessionTab }>
  /** Panes that go with their tab have no `windowId`. */
  "session-tab-closed": Versioned<{ tabId: string; windowId?: string | null }>
  "session-tab-moved": Versioned<{
    tabId: string
    fromWindowId: string | null
    toWindowId: string | null
    index: number | null
  }>
  "session-tab-reordered": Versioned<{ windowId: string | null; tabId: string; newIndex: number }>
  "session-active-tab-changed": Versioned<{ windowId: string | null; tabId: string | null }>
  /** The records as they are now. */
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
  /** To all windows. */
  "drag-end": {
    applied: boolean
    cancelled: boolean
    dropTarget: { windowId: string | null; isOverTabBar: boolean; insertIndex: number | null } | null
  }
  /** The spare window is now the window of its id: it asks for its tabs. */
  "spare-adopted": null

  /**
   * All that a terminal has printed, as far as it's kept, with the modes that it left on. It comes to the page
   * that has called `ssh_get_session_history` with `asEvent`, in the same row as "ssh-data-…": what came before
   * it is in it, what comes after it goes on from there. The answers that the screen gives while it draws this
   * have been given before: they mustn't be sent. When it's drawn: `ssh_ack_output` with 0 bytes.
   *
   * An empty piece of "ssh-data-…" says that some output is missing, since the page didn't read: ask for this.
   */
  [history: `ssh-history-${string}`]: Uint8Array
  /** The terminals in which a program runs that closing would end. Comes at once to who begins to listen. */
  "ssh-sessions-running": string[]
}

interface Hover {
  /** This window's label. */
  targetWindow: string
  windowX: number
  windowY: number
}

/** Other operations of the windows' own that are new. */
export interface WindowOperations {
  /** Says something to the page of another window, by its label. It hears it like an event of the back end. */
  "event.emit_to"(args: { target: string; event: string; payload?: unknown }): null
  /** Asks programs that keep the clipboard's history to leave it out, and goes when the vault is locked. */
  "clipboard-manager.write_secret"(args: { text: string }): null
}

/** What a terminal drawn anew needs beside its event. */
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
    /** The process of the page before it has ended by itself, and with it keys that were struck were lost. */
    revived: address.has("revived"),
    /** The vault was locked: it stays so until the user opens it, whatever could open it by itself. */
    locked: address.has("locked"),
  }
}
