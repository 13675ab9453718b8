import { type ReactNode, useCallback } from "react"

import { closeQuestion, openQuestion } from "../../ui/questions"
import type { SideName } from "./lists"

/** Opens a question below the row that it's about. */
export function askBelow(pane: string, side: SideName, show: (close: () => void) => ReactNode) {
  const place = `${pane}-${side}`
  const close = () => closeQuestion(place)
  const showBelow = () => (
    <>
      <RoomForRow />
      {show(close)}
    </>
  )
  openQuestion({ id: place, place, show: showBelow })
}

/** Covers the list down to the selected row. */
function RoomForRow() {
  const follow = useCallback((room: HTMLDivElement | null) => {
    if (!room) return
    const measure = () => {
      const frame = room.closest("[data-side]")!
      const row = frame.querySelector("[aria-current=true]") ?? frame.querySelector(".heads")!
      const below = row.getBoundingClientRect().bottom - frame.getBoundingClientRect().top
      room.style.flexBasis = `${below + 8}px`
    }
    measure()
    const drawn = requestAnimationFrame(measure) // a list that appears together with the question draws its rows later
    return () => cancelAnimationFrame(drawn)
  }, [])
  return <div className="room-for-row" ref={follow} />
}
