import { useRef, useState } from "react"

/** Runs something of the back end's from a page: once at a time, with the reason if it's refused. */
export function useAction<Args extends unknown[]>(action: (...args: Args) => Promise<unknown>) {
  const [state, setState] = useState({ busy: false, error: "" })
  const running = useRef(false)

  const run = async (...args: Args) => {
    if (running.current) return
    running.current = true
    setState({ busy: true, error: "" })
    let error = ""
    try {
      await action(...args)
    } catch (reason) {
      error = String(reason)
    }
    running.current = false
    setState({ busy: false, error })
  }
  return { run, ...state }
}
