import { type ReactNode, useLayoutEffect, useRef, useState } from "react"

interface VirtualListProps {
  count: number
  rowHeight: number
  /** The row that must be in view. */
  active: number
  row: (index: number) => ReactNode
  id: string
  label: string
}

/** A long list of equal rows, of which only those in view exist. */
export function VirtualList({ count, rowHeight, active, row, id, label }: VirtualListProps) {
  const frame = useRef<HTMLDivElement>(null)
  const [view, setView] = useState({ top: 0, height: 0 })

  useLayoutEffect(() => {
    const list = frame.current!
    const look = () => setView({ top: list.scrollTop, height: list.clientHeight })
    look()
    const resized = new ResizeObserver(look)
    resized.observe(list)
    list.addEventListener("scroll", look, { passive: true })
    return () => resized.disconnect()
  }, [])

  useLayoutEffect(() => {
    const list = frame.current!
    const top = active * rowHeight
    if (top < list.scrollTop) list.scrollTop = top
    else if (top + rowHeight > list.scrollTop + list.clientHeight)
      list.scrollTop = top + rowHeight - list.clientHeight
  }, [active, rowHeight])

  const spare = 8
  const first = Math.max(0, Math.floor(view.top / rowHeight) - spare)
  const last = Math.min(count, Math.ceil((view.top + view.height) / rowHeight) + spare)
  const rows = []
  for (let index = first; index < last; ++index) rows.push(row(index))

  return (
    <div className="virtual-list" ref={frame} role="listbox" id={id} aria-label={label}>
      <div style={{ height: count * rowHeight }}>
        <div style={{ transform: `translateY(${first * rowHeight}px)` }}>{rows}</div>
      </div>
    </div>
  )
}
