// What pages tell each other. The back end only passes it on.

import type { RemoteEntry } from "./contract"

/** What the page of another window asks of home. */
export interface HomeRequest {
  lock?: true
  /** A tab that is about to move here. */
  arriving?: string
  page?: "hosts" | "keys" | "forwards" | "agents" | "settings"
  /** What the panel shows. Without an id, it shows a form for a new item. The id of a backup is its path. */
  editing?: {
    kind: "host" | "folder" | "backup"
    id: string | null
    address?: string
    /** The empty tab in which a new host opens. */
    tab?: string
  } | null
  /** The label of the window to send "host-saved" to. */
  waiting?: string
}

/** Files to copy or move, with the list that they are in. */
export interface Carried {
  pane: string
  side: "local" | "remote"
  entries: readonly RemoteEntry[]
}

export interface FilesTaken {
  /** The id of the window. */
  from: string | null
  carried: Carried | null
  /** The paths of those that were cut; empty if they were copied. */
  cut: string[]
  /** Whose files they are: see `placeOf`. */
  place: string
}

export interface PageEvents {
  /** Asks home to show or do something. Sent by the page of another window. */
  "home-requested": HomeRequest
  /** The user has saved the host that this window asked to edit. Sent by the main window's page. */
  "host-saved": { id: string }
  /** The user has copied or cut files in a window. Sent to all. */
  "files-taken": FilesTaken
}
