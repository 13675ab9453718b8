import { create } from "zustand"

import { type SessionTab, call, thisWindow } from "../backend"
import type { Area } from "./placement"
import { useWorkspace } from "./workspace"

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

/** Returns whether another window of vostel covers this one under the pointer. A page gets the pointer's events until
 *  the button is released, also over other windows. */
export async function isCovered({ screenX: x, screenY: y }: MouseEvent): Promise<boolean> {
  if (Object.keys(useWorkspace.getState().windows).length === 1) return false
  const { found, windowId } = await call("get_window_at_position", { x, y })
  return found && windowId !== thisWindow.id
}
