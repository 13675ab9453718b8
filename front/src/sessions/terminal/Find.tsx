import { type KeyboardEvent, useEffect, useRef, useState } from "react"

import { keepTabInside, useKeyboardAfter } from "../../ui/keyboard"
import "../../ui/Find.css"
import { storeByPane } from "../../workspace/workspace"
import type { Found } from "./search"
import { screenOf } from "./terminals"

/** What is searched for in terminals. It stays while another tab is shown. */
const useSought = storeByPane<{ text: string; isAsked: boolean } | undefined>()

/** Opens the field, or goes back to it. */
export const find = (pane: string) =>
  useSought.setState(({ [pane]: sought }) => ({ [pane]: { text: "", ...sought, isAsked: true } }))
export const useIsFinding = (pane: string) => useSought((all) => !!all[pane])

/** In milliseconds. Highlighting matches all over the screen takes long, so it waits for a pause in typing. */
const highlightDelay = 100

function sayCount({ at, of }: Found) {
  if (!of) return "No results"
  return at ? `${at} of ${of}` : `${of} found`
}

/** Finds text in a terminal's output. */
export function Find({ pane }: { pane: string }) {
  const { search } = screenOf(pane)
  const { text, isAsked } = useSought((all) => all[pane]!)
  const field = useRef<HTMLInputElement>(null)
  const [marked, setMarked] = useState("")
  const [found, setFound] = useState<Found>()
  useKeyboardAfter()
  useEffect(() => () => search.forget(), [search])
  useEffect(() => {
    if (!isAsked) return // a tab that is shown again gives the keyboard to its terminal
    field.current!.focus()
    field.current!.select()
    useSought.setState({ [pane]: { text, isAsked: false } })
  }, [isAsked])
  useEffect(() => {
    const later = setTimeout(() => setMarked(text), highlightDelay)
    return () => clearTimeout(later)
  }, [text])
  useEffect(() => search.follow(marked, setFound), [search, marked])

  const select = async (text: string, way: "here" | "back" | "on") => {
    const found = await search.select(text, way)
    if (found) setFound(found)
  }
  const type = (text: string) => {
    useSought.setState({ [pane]: { text, isAsked } })
    select(text, "here")
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === "Escape") useSought.setState({ [pane]: undefined })
    else if (event.key === "Enter") select(text, event.shiftKey ? "on" : "back")
    else return
    event.preventDefault()
  }
  return (
    <div className="find" role="search" onKeyDown={keepTabInside}>
      <input
        ref={field}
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
