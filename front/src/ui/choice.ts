/** What is chosen in a list of which several rows can be, by name. */
export interface Choice {
  /** The one that keys go out from. */
  at: string | null
  /** Where a row of them began. */
  from: string | null
  all: ReadonlySet<string>
}

export const noChoice: Choice = { at: null, from: null, all: new Set() }
export const only = (name: string): Choice => ({ at: name, from: name, all: new Set([name]) })
/** Goes to one without choosing it. */
export const goTo = (name: string | null): Choice => ({ at: name, from: name, all: new Set() })

type Rows = readonly { name: string }[]
interface Held {
  shiftKey: boolean
  ctrlKey: boolean
}

/** With Shift all from where it began, with Ctrl and a press one more or less; with Ctrl and arrows all stay as they
 *  are. */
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

/** What is left of a choice when the folder has changed. In place of one that has gone, keys go out from its
 *  neighbour. Where nothing was chosen, that stays so. */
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

/** The first one after `at` whose name begins so, or else has it inside. */
export function find(rows: Rows, at: string | null, typed: string): string | undefined {
  const wanted = typed.toLowerCase()
  const index = Math.max(
    0,
    rows.findIndex(({ name }) => name === at),
  )
  const round = [...rows.slice(index), ...rows.slice(0, index)]
  return (
    round.find(({ name }) => name.toLowerCase().startsWith(wanted)) ??
    round.find(({ name }) => name.toLowerCase().includes(wanted))
  )?.name
}
