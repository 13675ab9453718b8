import { create } from "zustand"

import { type Carried, call, on, thisWindow } from "../../backend"
import { copyTo } from "./copying"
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

/** In all windows, so that none pastes what was copied before. */
function take(carried: Carried | null, cut: string[] = []) {
  useClipboard.setState({ carried, cut: new Set(cut) })
  call("event.emit", { event: "files-taken", payload: { from: thisWindow.id, carried, cut } })
}

export const followClipboard = () =>
  on("files-taken", ({ from, carried, cut }) => {
    if (from !== thisWindow.id) useClipboard.setState({ carried, cut: new Set(cut) })
  })

export const copy = (carried: Carried) => take(carried)
export const cut = (carried: Carried) =>
  take(
    carried,
    carried.entries.map(({ path }) => path),
  )

/** Forgets entries that were cut. Returns whether there were any. */
export function takeCutBack() {
  const isCut = useClipboard.getState().cut.size > 0
  if (isCut) take(null)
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
  if (useClipboard.getState().cut.size) copy(carried)
  return copyTo(carried, pane, side)
}
