import { create } from "zustand"

import { type Carried, call, on, thisWindow } from "../../backend"
import { tabNow } from "../../workspace/workspace"
import { copyTo } from "./copying"
import { type SideName, listsOf } from "./lists"
import { moveTo, placeOf } from "./moving"

interface Clipboard {
  /** The entries that were last copied or cut. */
  carried: Carried | null
  /** The paths of those that were cut; empty if they were copied. */
  cut: ReadonlySet<string>
  /** Whose files they are: see `placeOf`. Their pane may have reconnected to another server since. */
  place: string
}

const nothing: ReadonlySet<string> = new Set()
export const useClipboard = create<Clipboard>(() => ({ carried: null, cut: nothing, place: "" }))

/** In all windows, so that none pastes what was copied before. */
function take(carried: Carried | null, cut: string[] = [], place = "") {
  useClipboard.setState({ carried, cut: new Set(cut), place })
  call("event.emit", { event: "files-taken", payload: { from: thisWindow.id, carried, cut, place } })
}

export const followClipboard = () =>
  on("files-taken", ({ from, carried, cut, place }) => {
    if (from !== thisWindow.id) useClipboard.setState({ carried, cut: new Set(cut), place })
  })

const whose = ({ side, pane }: Carried) => placeOf(side, pane)

export const copy = (carried: Carried) => take(carried, [], whose(carried))
export const cut = (carried: Carried) =>
  take(
    carried,
    carried.entries.map(({ path }) => path),
    whose(carried),
  )

/** Forgets entries that were cut. Returns whether there were any. */
export function takeCutBack() {
  const isCut = useClipboard.getState().cut.size > 0
  if (isCut) take(null)
  return isCut
}

/** Returns the paths that are cut in a list. */
export const useCut = (pane: string, side: SideName) =>
  useClipboard(({ cut, place }) => (cut.size && place === placeOf(side, pane) ? cut : nothing))

/** Pastes into the folder that a list shows. Cut entries are moved if they are on the same side; to the other side they
 *  are copied, and stay where they are. */
export async function paste(carried: Carried, pane: string, side: SideName) {
  const { cut, place } = useClipboard.getState()
  if (cut.size && place === placeOf(side, pane)) {
    takeCutBack()
    return moveTo(carried, pane)
  }
  if (tabNow(carried.pane) && place !== whose(carried))
    return listsOf(pane)[side].fail("The tab you took these files from shows another server or user now.")
  if (cut.size) copy(carried)
  return copyTo(carried, pane, side)
}
