import { type FormEvent, useRef, useState } from "react"

import type { Action } from "./actions"
import { overtakenKeys } from "./heldKeys"

/** Runs the actions of a form or page, one at a time. Returns the error message of the last one. A page with several
 *  places for it says with `at` where it belongs, and gets it there from `errorAt`. */
export function useAction() {
  const [state, setState] = useState({ busy: false, error: "", at: "" })
  const running = useRef(false)
  const sent = useRef<() => unknown>(() => {})

  const run = async (act: () => unknown, at = "") => {
    if (running.current) return
    running.current = true
    setState({ busy: true, error: "", at })
    let error = ""
    try {
      await act()
    } catch (reason) {
      error = String(reason)
      await null // takes the last message away first: screen readers don't repeat one that stays
    }
    running.current = false
    setState({ busy: false, error, at })
  }
  /** Returns the props for a form that runs an action when it's submitted, with its main button or with Enter in a
   *  field. */
  const sends = ({ act }: Pick<Action, "act">) => {
    sent.current = act
    return {
      "aria-busy": state.busy,
      onSubmit(event: FormEvent) {
        event.preventDefault()
        run(async () => {
          await overtakenKeys() // the end of a text that was typed just before the click
          await sent.current()
        })
      },
    }
  }
  const errorAt = (at: string) => (state.at === at ? state.error : "")
  return { run, sends, errorAt, busy: state.busy, error: state.error }
}
