import { expect, test } from "vitest"

import { rowOrNeighbor } from "./useCursor"

const rows = ["A", "A/1", "A/2", "B", "B/1", "top"]
const folderOf = (row: string) => (row.includes("/") ? row[0] : null)

test.each([
  ["A/1", [], "A/2"],
  ["A/2", [], "A/1"],
  ["A/2", ["A/1"], "A"],
  ["B/1", [], "B"],
  ["A", [], "B"],
  ["new", [], undefined],
])("after %s and %j were deleted, the cursor is on %s", (chosen, others: string[], at) => {
  const left = rows.filter((row) => row !== chosen && !others.includes(row))
  expect(rowOrNeighbor(chosen, left, rows, (row) => row, folderOf)).toBe(at)
})
