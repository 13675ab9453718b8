import { useRef, useState } from "react"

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
  return { run, ...state }
}
