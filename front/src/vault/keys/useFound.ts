import { useEffect, useState } from "react"

/** What the back end finds in a text that is being typed, or why it finds nothing. An empty text isn't asked about. */
export function useFound<Found>(text: string, look: (text: string) => Promise<Found>) {
  const [answer, setAnswer] = useState<{ found: Found | null; error: string }>({ found: null, error: "" })
  useEffect(() => {
    let stop = false
    const tell = (found: Found | null, error = "") => stop || setAnswer({ found, error })
    if (!text.trim()) tell(null)
    else
      look(text).then(
        (found) => tell(found),
        (error) => tell(null, String(error)),
      )
    return () => void (stop = true)
  }, [text])
  return answer
}
