import { type KeyboardEvent, useEffect, useState } from "react"

import { keepTabInside, useKeyboardAfter } from "../../ui/keyboard"
import "../../ui/Find.css"
import type { Found, Search } from "./search"

/** In milliseconds. Highlighting matches all over the screen takes long, so it waits for a pause in typing. */
const pause = 100

function sayCount({ at, of }: Found) {
  if (!of) return "No results"
  return at ? `${at} of ${of}` : `${of} found`
}

/** Finds text in a terminal's output. */
export function Find({ search, close }: { search: Search; close: () => void }) {
  const [text, setText] = useState("")
  const [marked, setMarked] = useState("")
  const [found, setFound] = useState<Found>()
  useKeyboardAfter()
  useEffect(() => () => search.forget(), [search])
  useEffect(() => {
    const later = setTimeout(() => setMarked(text), pause)
    return () => clearTimeout(later)
  }, [text])
  useEffect(() => search.follow(marked, setFound), [search, marked])

  const select = async (text: string, way: "here" | "back" | "on") => {
    const found = await search.select(text, way)
    if (found) setFound(found)
  }
  const type = (text: string) => {
    setText(text)
    select(text, "here")
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === "Escape") close()
    else if (event.key === "Enter") select(text, event.shiftKey ? "on" : "back")
    else return
    event.preventDefault()
  }
  return (
    <div className="find" role="search" onKeyDown={keepTabInside}>
      <input
        autoFocus
        aria-label="Find in terminal"
        placeholder="Find"
        value={text}
        onKeyDown={onKeyDown}
        onChange={(event) => type(event.target.value)}
      />
      <small className="figures">{text && found && sayCount(found)}</small>
    </div>
  )
}
