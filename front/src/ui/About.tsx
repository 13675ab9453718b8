import { useEffect, useState } from "react"

import { call } from "../backend"

/** What vostel runs on, and how soon its back end answers. */
export function About() {
  const [text, setText] = useState("")
  useEffect(() => {
    const start = performance.now()
    const took = () => `${(performance.now() - start).toFixed(1)} ms`
    call("system_os_label").then(
      (label) => setText(`${label}. The back end answered after ${took()}.`),
      (reason) => setText(`The back end failed after ${took()}: ${reason}`),
    )
  }, [])
  return (
    <p role="log" className="quiet">
      {text}
    </p>
  )
}
