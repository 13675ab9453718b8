import { useState } from "react"

/** A button that must be pressed twice for what can't be undone. */
export function ConfirmButton({
  label,
  question,
  act,
}: {
  label: string
  question: string
  act: () => void
}) {
  const [asked, setAsked] = useState(false)
  return (
    <button
      type="button"
      className="danger"
      onClick={() => (asked ? act() : setAsked(true))}
      onBlur={() => setAsked(false)}
    >
      {asked ? question : label}
    </button>
  )
}
