import { create } from "zustand"

import type { HomeWish } from "../../backend"
import { shared } from "../../ui/shared"

/** What stands in the panel beside the list. */
type Editing = NonNullable<HomeWish["editing"]> | null

export interface ListView {
  query: string
  /** The id of the chosen host or folder. */
  chosen: string
}

/** How the list of home was left, for when somebody comes back to it. */
export const useHostsView = create<ListView & { editing: Editing }>(() => ({
  query: "",
  chosen: "",
  editing: null,
}))

export const edit = (editing: Editing) => useHostsView.setState({ editing })

const closed = shared<string[]>("closed-folders", [])
export const useClosedFolders = closed.use

export function toggleFolder(id: string, open?: boolean) {
  const before = closed.use.getState().value
  const others = before.filter((other) => other !== id)
  closed.set((open ?? before.includes(id)) ? others : [...others, id])
}
