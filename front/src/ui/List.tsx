import {
  type ComponentProps,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type RefCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react"

import { ownsKeyboard } from "./keyboard"
import "./List.css"

interface ListProps<Row> {
  /** As `useActions` gives it. */
  ref?: RefCallback<HTMLElement>
  id: string
  label: string
  rows: readonly Row[]
  keyOf: (row: Row) => string
  /** The key of the chosen row. Where several can be chosen, it's the one that keys go out from. */
  chosen: string | null
  /** Where several rows can be chosen: the keys of all that are. */
  all?: ReadonlySet<string>
  /** What was pressed may say that others stay chosen. */
  choose: (row: Row, press: MouseEvent | KeyboardEvent) => void
  /** What a double click does. Keys do what the page offers for its chosen row. */
  open?: (row: Row) => void
  /** The cells of a row. */
  children: (row: Row) => ReactNode
  /** Stands above the rows. A field in it has the keyboard in the list's place. */
  head?: ReactNode
  /** Something else on the page has the keyboard when nobody wants it. */
  aside?: boolean
  foot?: ReactNode
  className?: string
  /** In pixels. */
  rowHeight?: number | ((row: Row) => number)
  rowClass?: (row: Row) => string
}

const page = 15
const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page }
/** In a field they are for its text. */
const ends: Record<string, number> = { Home: -Infinity, End: Infinity }

export const rowId = (list: string, key: string) => `${list}-${key}`

/** Where each row begins, and where the last one ends. */
function topsOf<Row>(rows: readonly Row[], height: number | ((row: Row) => number)): number[] {
  let top = 0
  return [0, ...rows.map((row) => (top += typeof height === "number" ? height : height(row)))]
}

/** The row that is at a height. */
function rowAt(tops: readonly number[], height: number): number {
  let [first, end] = [0, tops.length - 1]
  while (end - first > 1) {
    const middle = (first + end) >> 1
    if (tops[middle]! > height) end = middle
    else first = middle
  }
  return first
}

/** Choosing a row may change the height of others, or show more buttons. Where a button was pressed, that waits for the
 *  click, which would miss the button otherwise. */
const pressesButton = ({ button, target }: MouseEvent) => !button && !!(target as Element).closest("button")

/** Rows of which one or several are chosen by pointer or keys. Only those in view exist. */
export function List<Row>(props: ListProps<Row>) {
  const { id, rows, keyOf, chosen, all, choose, head, className = "", rowHeight = 28 } = props
  const frame = useRef<HTMLDivElement>(null)
  const [view, setView] = useState({ top: 0, height: 0 })
  const active = useMemo(() => rows.findIndex((row) => keyOf(row) === chosen), [rows, chosen])
  const tops = useMemo(() => topsOf(rows, rowHeight), [rows, rowHeight])
  const height = tops.at(-1)!

  useLayoutEffect(() => {
    const list = frame.current!
    const look = () => setView({ top: list.scrollTop, height: list.clientHeight })
    look()
    const resized = new ResizeObserver(look)
    resized.observe(list.parentElement!)
    list.addEventListener("scroll", look, { passive: true })
    return () => {
      resized.disconnect()
      list.removeEventListener("scroll", look)
    }
  }, [height])

  // Both are 0 while nothing is chosen.
  const top = tops[active] ?? 0
  const bottom = tops[active + 1]!
  const hasShown = useRef(false)
  useLayoutEffect(() => {
    const list = frame.current!
    if (!bottom) return
    // At first it shows what is around the chosen row. Then nothing moves that needn't.
    if (!hasShown.current && bottom > list.clientHeight) list.scrollTop = bottom - list.clientHeight / 2
    hasShown.current = true
    list.scrollTop = Math.min(top, Math.max(list.scrollTop, bottom - list.clientHeight))
  }, [top, bottom])

  const hear = (event: KeyboardEvent) => {
    const step = steps[event.key] ?? (head ? undefined : ends[event.key])
    if (!step || (event.ctrlKey && !all) || event.altKey || !rows.length) return
    event.preventDefault()
    choose(rows[Math.min(Math.max(active + step, 0), rows.length - 1)]!, event)
  }

  const spare = 8
  const first = Math.max(0, rowAt(tops, view.top) - spare)
  const shown = rows.slice(first, rowAt(tops, view.top + view.height) + 1 + spare)

  const isActiveShown = active >= first && active < first + shown.length
  /** A press beside the rows gives them the keyboard too. */
  const press = ({ target }: MouseEvent) => {
    if (!head && !(target as Element).closest("button, .rows")) frame.current!.focus({ preventScroll: true })
  }

  return (
    <div ref={props.ref} className={`list ${className}`} onKeyDown={hear} onMouseDown={press}>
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
          "aria-activedescendant": isActiveShown ? rowId(id, chosen!) : undefined,
          ...(!props.aside && ownsKeyboard),
        })}
      >
        <div style={{ height }}>
          <div style={{ transform: `translateY(${tops[first]}px)` }}>
            {shown.map((row, index) => {
              const key = keyOf(row)
              return (
                <div
                  key={key}
                  id={rowId(id, key)}
                  className={`row ${props.rowClass?.(row) ?? ""}`}
                  style={{ height: tops[first + index + 1]! - tops[first + index]! }}
                  role="option"
                  aria-selected={all ? all.has(key) : key === chosen}
                  aria-current={!!all && key === chosen}
                  onMouseDown={(event) => pressesButton(event) || choose(row, event)}
                  onClick={(event) => pressesButton(event) && choose(row, event)}
                  onDoubleClick={() => props.open?.(row)}
                >
                  {props.children(row)}
                </div>
              )
            })}
          </div>
        </div>
      </div>
      {props.foot}
    </div>
  )
}

/** A button in a row. Screen readers take a row as one thing, so it can't have the keyboard: what it does must be in the
 *  row's menu too. */
export const RowButton = ({ className = "", ...props }: ComponentProps<"a">) => (
  <a role="button" className={`button ${className}`} {...props} />
)
