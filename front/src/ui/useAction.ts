import { type FormEvent, useRef, useState } from "react"

import type { Action } from "./actions"

/** Runs what a page does: one thing at a time, with the back end's sentence if it refuses. */
export function useAction() {
  const [state, setState] = useState({ busy: false, error: "" })
  const running = useRef(false)

  const run = async (act: () => unknown) => {
    if (running.current) return
    running.current = true
    setState({ busy: true, error: "" })
    let error = ""
    try {
      await act()
    } catch (reason) {
      error = String(reason)
    }
    running.current = false
    setState({ busy: false, error })
  }
  /** For a form: what it does when it's sent, by its main button or by Enter in a field. */
  const sends = ({ act }: Pick<Action, "act">) => ({
    "aria-busy": state.busy,
    onSubmit(event: FormEvent) {
      event.preventDefault()
      run(act)
    },
  })
  return { run, sends, ...state }
}
