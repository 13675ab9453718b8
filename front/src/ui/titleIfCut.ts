import type { MouseEvent } from "react"

/** Shows a text in a tooltip if there isn't enough room for it. Otherwise it would only cover the next rows. */
export function titleIfCut({ currentTarget: cell }: MouseEvent<HTMLElement>) {
  const isCut = [cell, ...cell.children].some(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth)
  cell.title = isCut ? cell.textContent : ""
}
