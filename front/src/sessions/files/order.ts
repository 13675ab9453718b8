import type { FileEntry } from "../../backend"
import { shared } from "../../ui/shared"

export type Column = "name" | "size" | "modified" | "owner" | "permissions"
export interface Order {
  by: Column
  down: boolean
}

export const byName: Order = { by: "name", down: false }

const { use, set } = shared("hidden-files", false)
export const useHidden = use
export const toggleHidden = () => set(!use.getState().value)

const compare = (a: string | number | undefined, b: string | number | undefined) => {
  if (a === b) return 0
  if (a === undefined) return -1
  return b === undefined || a > b ? 1 : -1
}

/** The entries that show, in their order. Folders come first, whatever it is. */
export function arranged(entries: readonly FileEntry[], { by, down }: Order, hidden: boolean) {
  const shown = hidden ? entries : entries.filter((entry) => !entry.isHidden)
  if (by === "name" && !down) return shown // as the back end gives them
  const sorted = by === "name" ? [...shown] : [...shown].sort((a, b) => compare(a[by], b[by]))
  if (down) sorted.reverse()
  return [...sorted.filter(({ isDir }) => isDir), ...sorted.filter(({ isDir }) => !isDir)]
}
