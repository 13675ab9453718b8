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
export const showHidden = () => set(true)

export const compare = (a: string | number | undefined, b: string | number | undefined) => {
  if (a === b) return 0
  if (a === undefined) return -1
  return b === undefined || a > b ? 1 : -1
}

/** Sorts "log.9" before "log.10", by putting the number of digits before each number. */
export const sortingKey = (name: string) =>
  name.toLowerCase().replace(/0*(\d+)/g, (_, digits: string) => Math.min(digits.length, 9) + digits)

/** Returns the entries to show, in their order. Folders always come first. */
export function arranged(entries: readonly FileEntry[], { by, down }: Order, hidden: boolean) {
  const shown = hidden ? entries : entries.filter((entry) => !entry.isHidden)
  const sorted = shown
    .map((entry) => ({ entry, key: by === "name" ? sortingKey(entry.name) : entry[by] }))
    .sort((a, b) => compare(a.key, b.key))
    .map(({ entry }) => entry)
  if (down) sorted.reverse()
  return [...sorted.filter(({ isDir }) => isDir), ...sorted.filter(({ isDir }) => !isDir)]
}
