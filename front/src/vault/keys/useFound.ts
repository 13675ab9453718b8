import { useEffect, useState } from "react"

/** Asks the back end about a text while it's being typed. Returns the result or the error, and neither for an empty
 *  text. */
export function useFound<Found>(text: string, find: (text: string) => Promise<Found>) {
  const [answer, setAnswer] = useState<{ found: Found | null; error: string }>({ found: null, error: "" })
  useEffect(() => {
    let stop = false
    const show = (found: Found | null, error = "") => stop || setAnswer({ found, error })
    if (!text.trim()) show(null)
    else
      find(text).then(
        (found) => show(found),
        (error) => show(null, String(error)),
      )
    return () => void (stop = true)
  }, [text])
  return answer
}
