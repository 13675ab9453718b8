import { type SideName, listsOf } from "./lists"

/** The elements of a list whose keys are for the folder that it opens: its rows, and the field from which it does. */
const own = "[data-side] > .list > .rows, [data-path][aria-busy=true]"

/** Holds back a key that was pressed in a file list while that opens a folder. Escape cancels opening it. */
export function waitsForFolder(event: KeyboardEvent): boolean {
  const place = event.target as HTMLElement
  if (event.key === "Escape" || !place.matches(own)) return false
  const side = place.closest<HTMLElement>("[data-side]")!
  const { pane } = side.closest<HTMLElement>("[data-pane]")!.dataset
  return listsOf(pane!)[side.dataset.side as SideName].hold(event, side.querySelector(".rows")!)
}
