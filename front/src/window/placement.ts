import type { PanePlacement, PaneSide } from "../backend"

export interface Area {
  left: number
  top: number
  width: number
  height: number
}

export interface Pane {
  id: string
  area: Area
}

/** So near to the edge of all panes, a drop goes along that edge. */
const border = 20

const sides: PaneSide[] = ["left", "right", "top", "bottom"]

/** How far a point is from the sides of an area. */
const distances = ({ left, top, width, height }: Area, x: number, y: number) => [
  x - left,
  left + width - x,
  y - top,
  top + height - y,
]

const contains = (area: Area, x: number, y: number) =>
  distances(area, x, y).every((distance) => distance >= 0)

/** The part of an area that lies along a side. */
function along({ left, top, width, height }: Area, side: PaneSide, share: number): Area {
  if (side === "left" || side === "right")
    return { left: side === "left" ? left : left + width * (1 - share), top, width: width * share, height }
  return { left, top: side === "top" ? top : top + height * (1 - share), width, height: height * share }
}

/** Where a tab goes that is dropped at a point, and the area that it gets about. In the middle of a pane it takes that
 *  pane's place. */
export function placementAt(panes: Pane[], whole: Area, x: number, y: number) {
  const pane = panes.find(({ area }) => contains(area, x, y))
  if (!pane) return null
  const outer = distances(whole, x, y)
  const edge = sides[outer.findIndex((distance) => distance < border)]
  if (edge && panes.length > 1)
    return place({ kind: "edge", target: pane.id, side: edge }, along(whole, edge, 1 / 3))

  const { width, height } = pane.area
  const shares = distances(pane.area, x, y).map((distance, index) => distance / (index < 2 ? width : height))
  const nearest = Math.min(...shares)
  if (nearest > 1 / 3 && panes.length > 1) return place({ kind: "swap", target: pane.id }, pane.area)
  const side = sides[shares.indexOf(nearest)]!
  return place({ kind: "beside", target: pane.id, side }, along(pane.area, side, 1 / 2))
}

const place = (placement: PanePlacement, area: Area) => ({ placement, area })
