import {
  type ComponentProps,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type RefObject,
  Fragment,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react"

import { type Actions, useActions } from "./actions"
import { ownsKeyboard } from "./keyboard"
import "./List.css"

interface ListProps<Row> {
  id: string
  label: string
  rows: readonly Row[]
  keyOf: (row: Row) => string
  /** The key of the selected row. If several rows can be selected, that of the one with the cursor. */
  chosen: string | null
  /** The keys of all selected rows, in lists that allow several. */
  all?: ReadonlySet<string>
  /** Receives the event too: with Shift or Ctrl, other rows stay selected. */
  choose: (row: Row, press: MouseEvent | KeyboardEvent) => void
  /** Returns the actions for the selected row, or those for the whole list if the user clicks beside the rows. */
  actions?: (row: Row | undefined) => Actions[]
  /** Called on a double click. */
  open?: (row: Row) => void
  /** Returns the cells of a row. */
  children: (row: Row) => ReactNode
  /** Shown above the rows. A field in it has the focus in place of the list. */
  head?: ReactNode
  /** Whether something else on the page gets the focus when nothing has it. */
  aside?: boolean
  foot?: ReactNode
  className?: string
  /** In pixels. */
  rowHeight?: number | ((row: Row) => number)
  rowClass?: (row: Row) => string
  /** Returns the key of the row that heads a row's group, such as a folder; for the folder, its own. It stays in sight
   *  while the group is scrolled. */
  groupOf?: (row: Row) => string | null
  /** Whether the row's checkbox is checked; undefined if it has none. */
  isChecked?: (row: Row) => boolean | undefined
  /** Shows something below the chosen row that may have controls. They can't be in the row itself: screen readers take a
   *  row as one thing. */
  below?: ReactNode
}

/** By how many rows Page Up and Page Down move. Most lists show more, so none is passed unseen. */
const rowsPerPage = 15
const steps: Record<string, number> = {
  ArrowDown: 1,
  ArrowUp: -1,
  PageDown: rowsPerPage,
  PageUp: -rowsPerPage,
}
/** In a field above the list, these keys move in its text if there is any. */
const ends: Record<string, number> = { Home: -Infinity, End: Infinity }

export const rowId = (list: string, key: string) => `${list}-${key}`

/** Where each row begins, and where the last one ends, with the room below the chosen one. */
function topsOf<Row>(
  rows: readonly Row[],
  height: number | ((row: Row) => number),
  active: number,
  below: number,
): number[] {
  let top = 0
  return [
    0,
    ...rows.map(
      (row, index) =>
        (top += (typeof height === "number" ? height : height(row)) + (index === active ? below : 0)),
    ),
  ]
}

/** Returns the index of the row at a height. */
function rowAt(tops: readonly number[], height: number): number {
  let [first, end] = [0, tops.length - 1]
  while (end - first > 1) {
    const middle = (first + end) >> 1
    if (tops[middle]! > height) end = middle
    else first = middle
  }
  return first
}

/** Selecting a row may change the height of other rows, or show more buttons. If a button was pressed, the selection
 *  waits for its click, which would otherwise miss the button. */
const pressesButton = ({ button, target }: MouseEvent) =>
  !button && !!(target as Element).closest("button, [role=button]")

/** Returns which part of a scrolled element is visible. */
function useView(frame: RefObject<HTMLElement | null>, height: number) {
  const [view, setView] = useState({ top: 0, height: 0 })
  useLayoutEffect(() => {
    const list = frame.current!
    const measure = () => setView({ top: list.scrollTop, height: list.clientHeight })
    measure()
    const resized = new ResizeObserver(measure)
    resized.observe(list.parentElement!)
    list.addEventListener("scroll", measure, { passive: true })
    return () => {
      resized.disconnect()
      list.removeEventListener("scroll", measure)
    }
  }, [height])
  return view
}

/** Returns the row that heads the group of a row, and which rows around that one are in the same group. */
function groupAt<Row>({ rows, keyOf, groupOf }: ListProps<Row>, index: number) {
  const group = rows[index] && groupOf?.(rows[index])
  if (!group) return null
  let [first, end] = [index, index + 1]
  while (first > 0 && groupOf!(rows[first - 1]!) === group) --first
  while (end < rows.length && groupOf!(rows[end]!) === group) ++end
  return { heading: rows.findIndex((row) => keyOf(row) === group), first, end }
}

/** Scrolls to the selected row when another one is selected, or when it moves out of sight. Something may cover the upper
 *  end of the list. */
function useRowInSight(
  frame: RefObject<HTMLElement | null>,
  tops: readonly number[],
  active: number,
  chosen: string | null,
  covered: number,
) {
  const top = tops[active] ?? 0
  const bottom = tops[active + 1]
  const shown = useRef<{ chosen: string | null; top: number; bottom: number }>(null)
  useLayoutEffect(() => {
    const list = frame.current!
    if (!bottom) return
    const before = shown.current
    shown.current = { chosen, top, bottom }
    const isLeft =
      before && (before.top >= list.scrollTop + list.clientHeight || before.bottom <= list.scrollTop)
    if (isLeft && before.chosen === chosen) return // the user looks at others, and only the rows have changed
    // First shows the selected row with its surroundings. Later, scrolls only as far as necessary.
    if (!before && bottom > list.clientHeight)
      list.scrollTop = tops[rowAt(tops, bottom - list.clientHeight / 2)]!
    list.scrollTop = Math.min(top - covered, Math.max(list.scrollTop, bottom - list.clientHeight))
  }, [top, bottom, chosen])
}

/** Returns the height of an element, and its ref. */
function useHeight() {
  const [height, setHeight] = useState(0)
  const measure = useCallback((element: HTMLElement | null) => {
    if (!element) return
    const measure = () => setHeight(element.offsetHeight)
    measure()
    const resized = new ResizeObserver(measure)
    resized.observe(element)
    return () => resized.disconnect()
  }, [])
  return [height, measure] as const
}

/** How many rows are drawn beyond each end of the visible part. */
const spare = 8

/** A list of rows that are selected with the mouse or the keyboard. Only the visible rows and the selected one are in the
 *  DOM. */
export function List<Row>(props: ListProps<Row>) {
  const { id, rows, keyOf, chosen, all, choose, head, className = "", rowHeight = 28 } = props
  const frame = useRef<HTMLDivElement>(null)
  const active = useMemo(() => rows.findIndex((row) => keyOf(row) === chosen), [rows, chosen])
  const [belowHeight, measureBelow] = useHeight()
  const room = props.below ? belowHeight : 0
  const tops = useMemo(() => topsOf(rows, rowHeight, active, room), [rows, rowHeight, active, room])
  const height = tops.at(-1)!
  const view = useView(frame, height)
  const heightAt = (index: number) => tops[index + 1]! - tops[index]!
  const activeGroup = groupAt(props, active)
  const isBelowHeading = activeGroup && activeGroup.heading !== active
  useRowInSight(frame, tops, active, chosen, isBelowHeading ? heightAt(activeGroup.heading) : 0)
  const first = Math.max(0, rowAt(tops, view.top) - spare)
  const last = Math.min(rows.length - 1, rowAt(tops, view.top + view.height) + spare)
  const drawn = Array.from({ length: last - first + 1 }, (_, index) => first + index)
  // Also out of sight, where other rows may have pushed it: the user may be typing in it.
  if (active >= 0 && active < first) drawn.unshift(active)
  if (active > last) drawn.push(active)
  const group = groupAt(props, rowAt(tops, view.top))
  const heading = group && tops[group.heading]! < view.top && rows[group.heading]

  const onKeyDown = (event: KeyboardEvent) => {
    const hasText = !!(event.target as HTMLInputElement).value
    const step = steps[event.key] ?? (hasText ? undefined : ends[event.key])
    if (!step || event.altKey || !rows.length) return
    event.preventDefault()
    choose(rows[Math.min(Math.max(active + step, 0), rows.length - 1)]!, event)
  }

  const offered = useActions(
    (place) => props.actions?.(place.matches(".list") ? undefined : rows[active]) ?? [],
  )

  /** The key of the row that a double click began on. A new row may have moved it before the second click. */
  const pressed = useRef("")
  const openPressed = (event: MouseEvent) => {
    const row = rows.find((row) => keyOf(row) === pressed.current)
    if (!row) return
    if (event.currentTarget.id !== rowId(id, pressed.current)) choose(row, event)
    props.open?.(row)
  }

  /** Also focuses the list on a click beside its rows. */
  const press = ({ target }: MouseEvent) => {
    if (!head && !(target as Element).closest("button, .rows")) frame.current!.focus({ preventScroll: true })
  }

  return (
    <div ref={offered} className={`list ${className}`} onKeyDown={onKeyDown} onMouseDown={press}>
      {head}
      <div
        className="rows"
        ref={frame}
        role="listbox"
        id={id}
        aria-label={props.label}
        aria-multiselectable={!!all}
        {...(!head && {
          tabIndex: 0,
          "aria-activedescendant": active >= 0 ? rowId(id, chosen!) : undefined,
          ...(!props.aside && ownsKeyboard),
        })}
      >
        <div style={{ height, position: "relative" }}>
          <div style={{ transform: `translateY(${tops[drawn[0] ?? 0]}px)` }}>
            {drawn.map((index, place) => {
              const row = rows[index]!
              const key = keyOf(row)
              const height = heightAt(index)
              const gap = place ? tops[index]! - tops[drawn[place - 1]! + 1]! : 0
              const hasMore = !!props.below && key === chosen
              return (
                <Fragment key={key}>
                  <div
                    id={rowId(id, key)}
                    className={`row ${props.rowClass?.(row) ?? ""}`}
                    style={{ height: hasMore ? height - belowHeight : height, marginTop: gap }}
                    role="option"
                    aria-selected={all ? all.has(key) : key === chosen}
                    aria-current={!!all && key === chosen}
                    aria-checked={props.isChecked?.(row)}
                    onMouseDown={(event) => {
                      if (event.detail === 1) pressed.current = key
                      if (!pressesButton(event)) choose(row, event)
                    }}
                    onClick={(event) => pressesButton(event) && choose(row, event)}
                    onDoubleClick={openPressed}
                  >
                    {props.children(row)}
                  </div>
                  {hasMore && (
                    <div className="below" ref={measureBelow}>
                      {props.below}
                    </div>
                  )}
                </Fragment>
              )
            })}
          </div>
          {heading && (
            // Ends with its group, which pushes it out of the list.
            <div
              className="heading"
              style={{ top: tops[group.first], height: tops[group.end]! - tops[group.first]! }}
              aria-hidden
            >
              <div
                className="row"
                style={{ height: heightAt(group.heading) }}
                onMouseDown={(event) => {
                  choose(heading, event)
                  frame.current!.scrollTop = tops[group.heading]!
                }}
              >
                {props.children(heading)}
              </div>
            </div>
          )}
        </div>
      </div>
      {props.foot}
    </div>
  )
}

/** A button in a row. It can't be focused, as screen readers treat a row as a single element. Its action must also be
 *  in the row's menu. */
export const RowButton = ({ className = "", ...props }: ComponentProps<"a">) => (
  <a role="button" className={`button ${className}`} {...props} />
)
