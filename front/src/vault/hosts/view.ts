import { create } from "zustand"

import type { NewKey } from "../keys/newKey"
import type { HomeWish } from "../../backend"
import { shared } from "../../ui/shared"
import type { HostDraft } from "./store"

/** What stands in the panel beside the list. */
export type Editing =
  | (NonNullable<HomeWish["editing"]> & {
      /** The list keeps the keyboard. */
      aside?: boolean
      /** What goes on once it has been saved. */
      saved?: () => unknown
    })
  | null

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

/** What the fields of a host's panel hold. */
interface Fields {
  draft: HostDraft
  newKey: NewKey | null
}

/** They stay while home shows another page or the window another tab, until somebody closes the panel. */
export const left: { fields: Fields | null; isTyped: boolean } = { fields: null, isTyped: false }

export function edit(editing: Editing) {
  const { editing: before } = useHostsView.getState()
  const isSame = (["kind", "id", "address"] as const).every(
    (member) => before?.[member] === editing?.[member],
  )
  if (!isSame) Object.assign(left, { fields: null, isTyped: false })
  useHostsView.setState({ editing, ...(editing?.id && { chosen: editing.id }) })
}

const closed = shared<string[]>("closed-folders", [])
export const useClosedFolders = closed.use

export function toggleFolder(id: string, open?: boolean) {
  const before = closed.use.getState().value
  const others = before.filter((other) => other !== id)
  closed.set((open ?? before.includes(id)) ? others : [...others, id])
}
