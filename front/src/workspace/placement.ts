import type { PaneNode, PanePlacement, PaneSide } from "../backend"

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

/** What a pane needs to hold something: its head, some lines, and some letters in each. */
const least = { width: 200, height: 100 }

const isRoomy = ({ width, height }: Area) => width >= least.width && height >= least.height

const isAcross = (side: PaneSide) => side === "left" || side === "right"

/** The area that a pane has in a tab with this one. */
export function areaOfPane(node: PaneNode, id: string, whole: Area): Area | null {
  if (node.kind === "leaf") return node.tabId === id ? whole : null
  const sides: [PaneSide, PaneSide] = node.orientation === "row" ? ["left", "right"] : ["top", "bottom"]
  return (
    areaOfPane(node.first, id, along(whole, sides[0], node.ratio)) ??
    areaOfPane(node.second, id, along(whole, sides[1], 1 - node.ratio))
  )
}

/** Whether both halves could hold something, if another pane came to this side of one. */
export const canSplit = (area: Area, side: PaneSide) => isRoomy(along(area, side, 1 / 2))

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
  if (isAcross(side))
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
  if (!canSplit(pane.area, side)) return null
  return place({ kind: "beside", target: pane.id, side }, along(pane.area, side, 1 / 2))
}

const place = (placement: PanePlacement, area: Area) => ({ placement, area })
