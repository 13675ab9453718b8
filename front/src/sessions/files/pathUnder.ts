import { withTilde } from "../../ui/paths"
import type { Area } from "../../workspace/placement"
import { resolvePath, shownPath } from "./typedPath"

/** Returns the folder under the pointer in the field that shows a path, with the area that its name fills. */
export function pathUnder(field: HTMLInputElement, x: number, path: string, home: string | null) {
  const { font, paddingLeft } = getComputedStyle(field)
  const text = document.createElement("canvas").getContext("2d")!
  text.font = font
  const { left, top, right, height } = field.getBoundingClientRect()
  const begin = left + field.clientLeft + parseFloat(paddingLeft) - field.scrollLeft
  const names = withTilde(path, home).split("/")
  const endOf = (count: number) =>
    count && begin + text.measureText(`${shownPath(names.slice(0, count).join("/"))}/`).width
  const count = names.findIndex((_, index) => x < endOf(index + 1)) + 1
  if (!count) return null
  const [from, to] = [Math.max(left, endOf(count - 1)), Math.min(right, endOf(count))]
  const area: Area = { left: from, top, width: to - from, height }
  return { path: resolvePath(names.slice(0, count).join("/") || "/", "/", home), area }
}
