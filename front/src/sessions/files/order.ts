import type { FileEntry } from "../../backend"
import { shared } from "../../ui/shared"
import { byName as compareNames } from "../../ui/text"

export type Column = "name" | "size" | "modified" | "owner" | "permissions"
export interface Order {
  by: Column
  down: boolean
}

export const byName: Order = { by: "name", down: false }

const { use, set } = shared("hidden-files", false)
export const useHidden = use
export const toggleHidden = () => set(!use.getState().value)
export const showHidden = () => set(true)

const compare = (a: string | number | undefined, b: string | number | undefined) => {
  if (a === b) return 0
  if (a === undefined) return -1
  return b === undefined || a > b ? 1 : -1
}

/** Returns the entries to show, in their order. Folders always come first. */
export function arranged(entries: readonly FileEntry[], { by, down }: Order, hidden: boolean) {
  const shown = hidden ? entries : entries.filter((entry) => !entry.isHidden)
  const sorted = [...shown].sort((a, b) =>
    by === "name" ? compareNames(a.name, b.name) : compare(a[by], b[by]),
  )
  if (down) sorted.reverse()
  return [...sorted.filter(({ isDir }) => isDir), ...sorted.filter(({ isDir }) => !isDir)]
}
