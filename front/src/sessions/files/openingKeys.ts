import { strokeOf } from "../../ui/actions"
import { tabNow } from "../../workspace/workspace"
import { type SideName, listsOf } from "./lists"

/** The elements of a list whose keys may be for what it opens: its rows, and the field from which it does. */
const own = "[data-side] > .list > .rows, [data-path][aria-busy=true]"

/** Keys that work while a host is being connected: the other list can be used, and the path can be typed. */
const early = ["Tab", "Ctrl+L"]

/** Holds back a key that was pressed in a file list while that connects, opens something or renames an entry. Escape
 *  cancels this. */
export function waitsForFolder(event: KeyboardEvent): boolean {
  const place = event.target as HTMLElement
  if (event.key === "Escape" || !place.matches(own)) return false
  if (/^Ctrl\+Shift\+[A-Z]$/.test(strokeOf(event))) return false // for the pane, such as closing it
  const side = place.closest<HTMLElement>("[data-side]")!
  const { pane } = side.closest<HTMLElement>("[data-pane]")!.dataset
  const folder = listsOf(pane!)[side.dataset.side as SideName]
  const isConnecting = tabNow(pane!)?.status === "connecting"
  if (isConnecting && !folder.holdsKeys && early.includes(strokeOf(event))) return false
  return folder.hold(event, side.querySelector(".rows")!)
}
