import { useRef } from "react"

import { kept, only } from "./choice"

type KeyOf<Row> = (row: Row) => string | null | undefined

/** Returns the selected row of a list by its key. If it no longer exists, returns its neighbor, so that a repeated
 *  Delete reaches nothing far away. `groupOf` returns the key of the row that heads a row's group: the cursor stays in
 *  it as long as it can. */
export function useCursor<Row>(
  chosen: string | undefined,
  rows: readonly Row[],
  keyOf: KeyOf<Row>,
  groupOf?: KeyOf<Row>,
): Row | undefined {
  const before = useRef(rows)
  if (rows.some((row) => keyOf(row) === chosen)) before.current = rows
  return rowOrNeighbor(chosen, rows, before.current, keyOf, groupOf)
}

export function rowOrNeighbor<Row>(
  chosen: string | undefined,
  rows: readonly Row[],
  before: readonly Row[],
  keyOf: KeyOf<Row>,
  groupOf: KeyOf<Row> = () => null,
): Row | undefined {
  const last = before.find((row) => keyOf(row) === chosen)
  if (!last) return undefined
  const names = (rows: readonly Row[]) => rows.map((row) => ({ name: keyOf(row)! }))
  const around = before.filter((row) => [groupOf(row), keyOf(row)].includes(groupOf(last)))
  const { at } = kept(only(chosen!), names(around), names(rows))
  return rows.find((row) => keyOf(row) === at)
}
