import { folded } from "./text"

/** The selection in a list that allows several selected rows, by name. */
export interface Choice {
  /** The row with the cursor, from which arrow keys move. */
  at: string | null
  /** The row where a range begins. */
  from: string | null
  all: ReadonlySet<string>
}

export const noChoice: Choice = { at: null, from: null, all: new Set() }
export const only = (name: string): Choice => ({ at: name, from: name, all: new Set([name]) })
/** Moves the cursor to a row and selects nothing. */
export const goTo = (name: string | null): Choice => ({ at: name, from: name, all: new Set() })

type Rows = readonly { name: string }[]
interface Held {
  shiftKey: boolean
  ctrlKey: boolean
}

/** Returns the selection after a click or a key. Shift selects a range. Ctrl with a click adds or removes a row, and
 *  Ctrl with arrow keys only moves the cursor. */
export function choose(rows: Rows, { from, all }: Choice, name: string, held: Held, byKey: boolean): Choice {
  if (held.shiftKey) {
    const ends = [from ?? name, name].map((end) => rows.findIndex((row) => row.name === end))
    const [first, last] = [Math.max(0, Math.min(...ends)), Math.max(...ends)]
    const reached = rows.slice(first, last + 1).map((row) => row.name)
    return { at: name, from: from ?? name, all: new Set(held.ctrlKey ? [...all, ...reached] : reached) }
  }
  if (!held.ctrlKey) return only(name)
  return byKey ? { at: name, from: name, all } : toggle({ at: name, from: name, all }, name)
}

export function toggle(choice: Choice, name: string): Choice {
  const all = new Set(choice.all)
  if (!all.delete(name)) all.add(name)
  return { ...choice, all }
}

/** Returns the selection after the rows have changed. If the row with the cursor no longer exists, the cursor moves to
 *  its neighbor. If there was no cursor, there still is none. */
export function kept(choice: Choice, before: Rows, now: Rows): Choice {
  if (choice.at === null && before.length) return noChoice
  const names = new Set(now.map(({ name }) => name))
  const there = (name: string | null) => name !== null && names.has(name)
  const index = before.findIndex(({ name }) => name === choice.at)
  const near = [...before.slice(Math.max(index, 0)), ...before.slice(0, Math.max(index, 0)).reverse()]
  const at = there(choice.at) ? choice.at : (near.find(({ name }) => names.has(name))?.name ?? null)
  return {
    at: at ?? now[0]?.name ?? null,
    from: there(choice.from) ? choice.from : at,
    all: new Set([...choice.all].filter((name) => names.has(name))),
  }
}

/** Fewer letters are in too many names. */
const leastInside = 3

/** Returns the first name from `at` on that begins with what was typed, or else has it inside. */
export function find(rows: Rows, at: string | null, typed: string): string | undefined {
  const wanted = folded(typed)
  const index = Math.max(
    0,
    rows.findIndex(({ name }) => name === at),
  )
  const round = [...rows.slice(index), ...rows.slice(0, index)]
  return (
    round.find(({ name }) => folded(name).startsWith(wanted)) ??
    (wanted.length >= leastInside ? round.find(({ name }) => folded(name).includes(wanted)) : undefined)
  )?.name
}
