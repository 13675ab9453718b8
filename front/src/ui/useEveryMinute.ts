import { useEffect, useState } from "react"

/** Renders again every minute, to keep the times up to date. */
export function useEveryMinute() {
  const [, tick] = useState(0)
  useEffect(() => {
    const timer = setInterval(() => tick((count) => count + 1), 60_000)
    return () => clearInterval(timer)
  }, [])
}
