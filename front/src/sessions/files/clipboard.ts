import { create } from "zustand"

import { type Carried, copyTo } from "./copying"
import type { SideName } from "./lists"
import { moveTo, shareFiles } from "./moving"

interface Clipboard {
  /** The entries that were last copied or cut. */
  carried: Carried | null
  /** The paths of those that were cut; empty if they were copied. */
  cut: ReadonlySet<string>
}

const nothing: ReadonlySet<string> = new Set()
export const useClipboard = create<Clipboard>(() => ({ carried: null, cut: nothing }))

export const copy = (carried: Carried) => useClipboard.setState({ carried, cut: nothing })
export const cut = (carried: Carried) =>
  useClipboard.setState({ carried, cut: new Set(carried.entries.map(({ path }) => path)) })

/** Forgets entries that were cut. Returns whether there were any. */
export function takeCutBack() {
  const isCut = useClipboard.getState().cut.size > 0
  if (isCut) useClipboard.setState({ carried: null, cut: nothing })
  return isCut
}

/** Returns the paths that are cut in a list. */
export const useCut = (pane: string, side: SideName) =>
  useClipboard(({ carried, cut }) =>
    cut.size && carried!.side === side && shareFiles(side, carried!.pane, pane) ? cut : nothing,
  )

/** Pastes into the folder that a list shows. Cut entries are moved if they are on the same side; to the other side they
 *  are copied, and stay where they are. */
export async function paste(carried: Carried, pane: string, side: SideName) {
  const isMove =
    useClipboard.getState().cut.size && carried.side === side && shareFiles(side, carried.pane, pane)
  if (isMove) {
    takeCutBack()
    return moveTo(carried, pane)
  }
  copy(carried)
  return copyTo(carried, pane, side)
}
