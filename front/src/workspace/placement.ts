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

/** The least size of a useful pane: its header and a few short lines. */
const least = { width: 200, height: 100 }

const isRoomy = ({ width, height }: Area) => width >= least.width && height >= least.height

const isAcross = (side: PaneSide) => side === "left" || side === "right"

/** The area of a pane in a tab whose panes fill `whole`. */
export function areaOfPane(node: PaneNode, id: string, whole: Area): Area | null {
  if (node.kind === "leaf") return node.tabId === id ? whole : null
  const sides: [PaneSide, PaneSide] = node.orientation === "row" ? ["left", "right"] : ["top", "bottom"]
  return (
    areaOfPane(node.first, id, along(whole, sides[0], node.ratio)) ??
    areaOfPane(node.second, id, along(whole, sides[1], 1 - node.ratio))
  )
}

/** Whether both halves would still be large enough if a new pane took this side of the area. */
export const canSplit = (area: Area, side: PaneSide) => isRoomy(along(area, side, 1 / 2))

/** In pixels. A drop this close to the edge of all panes goes along that edge. */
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

/** The given share of an area, along one of its sides. */
function along({ left, top, width, height }: Area, side: PaneSide, share: number): Area {
  if (isAcross(side))
    return { left: side === "left" ? left : left + width * (1 - share), top, width: width * share, height }
  return { left, top: side === "top" ? top : top + height * (1 - share), width, height: height * share }
}

/** Where a tab goes when it is dropped at a point, and roughly which area it gets. In the middle of a pane, it swaps
 *  places with that pane. */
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
