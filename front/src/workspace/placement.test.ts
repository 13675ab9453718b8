import { expect, test } from "vitest"

import type { PaneNode } from "../backend"
import { type Pane, areaOfPane, canSplit, placementAt, placementTowards } from "./placement"

const whole = { left: 0, top: 36, width: 1200, height: 600 }
const panes = [
  { id: "a", area: { ...whole, width: 600 } },
  { id: "b", area: { ...whole, left: 600, width: 600 } },
]

test.each([
  [100, 300, { kind: "beside", target: "a", side: "left" }, { ...whole, width: 300 }],
  [
    900,
    600,
    { kind: "beside", target: "b", side: "bottom" },
    { left: 600, top: 336, width: 600, height: 300 },
  ],
  [900, 330, { kind: "swap", target: "b" }, panes[1]!.area],
  [1190, 300, { kind: "edge", target: "b", side: "right" }, { ...whole, left: 800, width: 400 }],
])("a drop at %i, %i goes beside, along or in place of the nearest pane", (x, y, placement, area) => {
  const found = placementAt(panes, whole, x, y)!
  expect(found.placement).toEqual(placement)
  for (const [key, value] of Object.entries(area)) expect(found.area[key as "left"]).toBeCloseTo(value)
})

test("a pane can be split only while both halves are large enough", () => {
  const leaf = (tabId: string) => ({ kind: "leaf", tabId }) as const
  const split = { kind: "split", id: "", orientation: "row" } as const
  const quarter = { ...split, ratio: 0.5, first: leaf("b"), second: leaf("c") }
  const root = { ...split, ratio: 0.5, first: leaf("a"), second: quarter }
  const area = areaOfPane(root, "c", whole)!
  expect(area).toEqual({ ...whole, left: 900, width: 300 })
  expect(canSplit(area, "right")).toBe(false)
  expect(canSplit(area, "bottom")).toBe(true)
})

test("a drop outside all panes is ignored", () => expect(placementAt(panes, whole, 100, 20)).toBeNull())

test("a tab docks at the sides of an unsplit tab, but not in its middle", () => {
  const one = [{ id: "a", area: whole }]
  expect(placementAt(one, whole, 100, 330)!.placement).toEqual({ kind: "beside", target: "a", side: "left" })
  expect(placementAt(one, whole, 600, 330)).toBeNull()
})

test("another tab gets no place in the middle of a split tab, except in the middle of a pane", () => {
  const row = (...ends: number[]) =>
    ends.map((end, index) => {
      const left = ends[index - 1] ?? 0
      return { id: "abc"[index]!, area: { ...whole, left, width: end - left } }
    })
  const kinds = (panes: Pane[], moved?: string) =>
    [450, 600, 750].map((x) => placementAt(panes, whole, x, 336, moved)?.placement.kind)
  expect(kinds(row(600, 1200))).toEqual([undefined, undefined, undefined])
  expect(kinds(row(400, 800, 1200))).toEqual([undefined, "swap", undefined])
  // A pane of the same tab only moves within it.
  expect(kinds(row(400, 800, 1200), "a")).toEqual(["beside", "swap", "beside"])
})

test("a pane that is moved within its tab isn't its own target", () => {
  expect(placementAt(panes, whole, 300, 330, "a")).toBeNull()
  expect(placementAt(panes, whole, 300, 630, "a")!.placement).toEqual({
    kind: "edge",
    target: "b",
    side: "bottom",
  })
})

test("a pane moves one step to each side: in place of the next pane, or along the whole edge", () => {
  const split = (orientation: "row" | "column", first: PaneNode, second: PaneNode): PaneNode => ({
    ...{ kind: "split", id: "", ratio: 0.5, orientation, first, second },
  })
  const leaf = (tabId: string): PaneNode => ({ kind: "leaf", tabId })
  const root = split("row", leaf("a"), split("column", leaf("b"), leaf("c")))
  const towards = (id: string) =>
    (["left", "right", "top", "bottom"] as const).map((side) => {
      const placement = placementTowards(root, id, side)
      return placement && `${placement.kind} ${placement.target}`
    })
  expect(towards("a")).toEqual([null, "swap b", "edge b", "edge b"])
  expect(towards("c")).toEqual(["swap a", "edge a", "swap b", "edge a"])
})
