import { create } from "zustand"

import type { SessionTab } from "../backend"
import type { Area } from "./placement"

interface Drag {
  /** A tab of another window that is dragged over this window's strip, and where a drop would put it. */
  ghost: { tab: SessionTab; index: number } | null
  /** The area that a drop would fill. */
  area: Area | null
}

export const useDrag = create<Drag>(() => ({ ghost: null, area: null }))

export function areaOf(element: Element): Area {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { left, top, width, height }
}
