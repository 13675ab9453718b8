import type { ReactNode } from "react"

import { closeQuestion, openQuestion } from "../../ui/questions"
import type { SideName } from "./lists"

/** Opens a question below the row that it's about. */
export function askBelow(pane: string, side: SideName, show: (close: () => void) => ReactNode) {
  const place = `${pane}-${side}`
  const frame = document.querySelector<HTMLElement>(`[data-pane="${pane}"] [data-side=${side}]`)!
  const row = frame.querySelector("[aria-current=true]") ?? frame.querySelector(".heads")!
  const below = row.getBoundingClientRect().bottom - frame.getBoundingClientRect().top
  frame.style.setProperty("--below", `${below + 8}px`)
  const close = () => closeQuestion(place)
  openQuestion({ id: place, place, show: () => show(close) })
}
