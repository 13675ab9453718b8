import { type ReactNode, createContext, useRef, useState } from "react"

import { ask } from "./questions"

/** Whether the user has changed the fields of the panel that a page shows. */
export interface PanelInput {
  /** Set by the panel when the user types or chooses something, and by buttons that change a field. */
  isChanged: boolean
}

/** Pages provide it to their panel. */
export const PanelInputContext = createContext<PanelInput>({ isChanged: false })

/** Returns the panel. Its page calls it again whenever it's drawn. */
export type PanelContent = (close: () => void) => ReactNode

/** Asks before changes in a panel are lost. `where` is needed if the panel may be out of sight: " on the Hosts page". */
export const askToDiscard = (where = "") =>
  ask({ title: "Discard changes?", text: `Your unsaved changes${where} will be lost.`, yes: "Discard" })

/** Manages what the panel beside a page's content shows; null while it's closed. */
export function usePanel<Shown>() {
  const [shown, setShown] = useState<Shown | null>(null)
  const input = useRef<PanelInput>({ isChanged: false }).current
  const latest = useRef<Shown | null>(null)

  const show = (next: Shown | null) => {
    latest.current = next
    input.isChanged = false
    setShown(() => next)
  }
  /** Shows something else. Asks first if changes would be lost, and returns whether the panel has changed. */
  const open = async (next: Shown): Promise<boolean> => {
    if (input.isChanged && !(await askToDiscard())) return false
    show(next)
    return true
  }
  /** Closes this panel. One that was saving its fields may call it when the next one is already open. */
  const close = () => {
    if (latest.current === shown) show(null)
  }
  return { shown, open, close, input }
}
