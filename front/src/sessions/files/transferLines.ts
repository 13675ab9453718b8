import type { WatchedCopy } from "../../backend"
import type { StateName } from "../../ui/State"
import { counted } from "../../ui/text"
import type { Asking, Row, Tally } from "./transferTally"

/** A line in the list of transfers: a file or folder that is being copied, a conflict within a folder, or an open
 *  file. */
export interface Line {
  id: string
  state: StateName
  row?: Row
  asking?: Asking
  /** The copy of a file that is open in another program. */
  copy?: WatchedCopy
}

/** The states whose names differ for the user. */
const words: Partial<Record<StateName, string>> = { asks: "conflict", running: "copying", waiting: "queued" }

export const wordOf = (state: StateName) => words[state] ?? state

const order: StateName[] = ["asks", "running", "paused", "failed", "waiting", "stopped", "done"]

export function linesOf({ rows, asking }: Tally, copies: readonly WatchedCopy[]): Line[] {
  const asks = [...asking].map(([id, asking]): Line => ({ id, state: "asks", asking }))
  const others = [...rows.values()].filter(({ id }) => !asking.has(id))
  const lines = others.map((row): Line => ({ id: row.id, state: row.load.state, row }))
  const open = copies.map((copy): Line => {
    return { id: copy.watchId, state: copy.state === "same" ? "open" : "unsaved", copy }
  })
  return [...asks, ...open, ...lines.sort((a, b) => order.indexOf(a.state) - order.indexOf(b.state))]
}

/** A folder that waits for answers isn't counted itself: its conflicts are. */
const isCounted = ({ state, asking }: Line) => state !== "asks" || !!asking

/** "2 conflicts, 1 copying, 1 paused, 1 failed" */
export const summary = (lines: Line[]) =>
  (["asks", "running", "paused", "failed"] as const)
    .map((state) => [lines.filter((line) => line.state === state && isCounted(line)).length, state] as const)
    .filter(([count]) => count)
    .map(([count, state]) => (state === "asks" ? counted(count, wordOf(state)) : `${count} ${wordOf(state)}`))
    .join(", ")

/** Keeps lines where they are while the list is open. New ones are added at the end. */
export function inPlace(lines: Line[], places: Map<string, number>): Line[] {
  for (const { id } of lines) if (!places.has(id)) places.set(id, places.size)
  return lines.sort((a, b) => places.get(a.id)! - places.get(b.id)!)
}
