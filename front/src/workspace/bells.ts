import { create } from "zustand"

import { call } from "../backend"
import { tabOf, windowNow } from "./workspace"

/** The panes whose terminal has rung the bell while their tab wasn't shown. */
export const useBells = create<{ rung: readonly string[] }>(() => ({ rung: [] }))

/** In milliseconds. A program may ring as fast as it prints. */
const bellInterval = 1000
let called = -bellInterval

/** The terminal of a pane rings the bell. */
export function ring(pane: string) {
  const { rung } = useBells.getState()
  if (tabOf(pane) !== windowNow().activeTabId && !rung.includes(pane))
    useBells.setState({ rung: [...rung, pane] })
  if (performance.now() - called < bellInterval) return
  called = performance.now()
  call("window.ask_for_attention")
}

/** Clears the bells of panes that the user sees. */
export function clearBells(panes: readonly string[]) {
  const { rung } = useBells.getState()
  if (panes.some((pane) => rung.includes(pane)))
    useBells.setState({ rung: rung.filter((pane) => !panes.includes(pane)) })
}
