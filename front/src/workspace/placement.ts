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

export const tabHeight = 36

/** The area of the window that shows a tab. */
export const areaBelowTabs = (): Area => ({
  ...{ left: 0, top: tabHeight, width: innerWidth, height: innerHeight - tabHeight },
})

/** The panes of a tab that fill `whole`. */
export function panesIn(node: PaneNode, whole: Area): Pane[] {
  if (node.kind === "leaf") return [{ id: node.tabId, area: whole }]
  const sides: [PaneSide, PaneSide] = node.orientation === "row" ? ["left", "right"] : ["top", "bottom"]
  return [
    ...panesIn(node.first, along(whole, sides[0], node.ratio)),
    ...panesIn(node.second, along(whole, sides[1], 1 - node.ratio)),
  ]
}

/** The area of a pane in a tab whose panes fill `whole`. */
export const areaOfPane = (root: PaneNode, id: string, whole: Area) =>
  panesIn(root, whole).find((pane) => pane.id === id)?.area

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

/** The same as shares of the area's width and height. */
const sharesOf = (area: Area, x: number, y: number) =>
  distances(area, x, y).map((distance, index) => distance / (index < 2 ? area.width : area.height))

const contains = (area: Area, x: number, y: number) =>
  distances(area, x, y).every((distance) => distance >= 0)

/** The given share of an area, along one of its sides. */
function along({ left, top, width, height }: Area, side: PaneSide, share: number): Area {
  if (isAcross(side))
    return { left: side === "left" ? left : left + width * (1 - share), top, width: width * share, height }
  return { left, top: side === "top" ? top : top + height * (1 - share), width, height: height * share }
}

/** Where a tab goes when it is dropped at a point, and roughly which area it gets. In the middle of a pane, it swaps
 *  places with that pane. In the middle of the whole tab, another tab goes nowhere, unless a pane has its middle there.
 *
 *  @param moved The dropped pane, if it's one of these. */
export function placementAt(panes: Pane[], whole: Area, x: number, y: number, moved?: string) {
  const pane = panes.find(({ area }) => contains(area, x, y))
  if (!pane) return null
  const outer = distances(whole, x, y)
  const edge = sides[outer.findIndex((distance) => distance < border)]
  if (edge && panes.length > 1) {
    const target = pane.id === moved ? panes.find(({ id }) => id !== moved)!.id : pane.id
    return place({ kind: "edge", target, side: edge }, along(whole, edge, 1 / 3))
  }
  if (pane.id === moved) return null

  const shares = sharesOf(pane.area, x, y)
  const nearest = Math.min(...shares)
  if (nearest > 1 / 3 && panes.length > 1) return place({ kind: "swap", target: pane.id }, pane.area)
  if (!moved && Math.min(...sharesOf(whole, x, y)) > 1 / 3) return null
  const side = sides[shares.indexOf(nearest)]!
  if (!canSplit(pane.area, side)) return null
  return place({ kind: "beside", target: pane.id, side }, along(pane.area, side, 1 / 2))
}

const place = (placement: PanePlacement, area: Area) => ({ placement, area })

/** Where a pane goes when it moves to one side within its tab: it swaps places with the next pane there, or else takes
 *  the whole edge. Null if it has that already. */
export function placementTowards(root: PaneNode, id: string, side: PaneSide): PanePlacement | null {
  const panes = panesIn(root, { left: 0, top: 0, width: 1, height: 1 })
  const { left, top, width, height } = panes.find((pane) => pane.id === id)!.area
  const little = 0.001
  const [x, y] = {
    left: [left - little, top + height / 2],
    right: [left + width + little, top + height / 2],
    top: [left + width / 2, top - little],
    bottom: [left + width / 2, top + height + little],
  }[side] as [number, number]
  const next = panes.find(({ area }) => contains(area, x, y))
  if (next) return { kind: "swap", target: next.id }
  if ((isAcross(side) ? height : width) > 1 - little) return null
  return { kind: "edge", target: panes.find((pane) => pane.id !== id)!.id, side }
}
