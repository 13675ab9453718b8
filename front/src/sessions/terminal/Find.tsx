import type { ISearchResultChangeEvent, SearchAddon } from "@xterm/addon-search"
import { type KeyboardEvent, useEffect, useRef, useState } from "react"

import { useKeyboardAfter } from "../../ui/keyboard"
import { currentPalette } from "../../ui/theme"
import "../../ui/Find.css"

/** In milliseconds. A search through all that is kept takes long, and who types on doesn't want each one. */
const pause = 150

/** The first ones are counted, and the one that is shown may lie behind them. */
function sayCount({ resultIndex, resultCount }: ISearchResultChangeEvent) {
  if (!resultCount) return "nothing"
  return resultIndex < 0 ? `more than ${resultCount}` : `${resultIndex + 1} of ${resultCount}`
}

/** Finds text in what a terminal has printed. */
export function Find({ search, close }: { search: SearchAddon; close: () => void }) {
  const [text, setText] = useState("")
  const [found, setFound] = useState<ISearchResultChangeEvent | null>(null)
  const later = useRef(0)
  useKeyboardAfter()
  useEffect(() => {
    const results = search.onDidChangeResults(setFound)
    return () => {
      clearTimeout(later.current)
      results.dispose()
      search.clearDecorations()
    }
  }, [search])

  const look = (text: string, back: boolean, incremental: boolean) => {
    clearTimeout(later.current)
    const [, , , yellow] = currentPalette().ansi
    const marks = { matchOverviewRuler: yellow!, activeMatchColorOverviewRuler: yellow! }
    const options = {
      incremental,
      decorations: { ...marks, matchBackground: "#6d5a2e", activeMatchBackground: "#b08530" },
    }
    if (back) search.findPrevious(text, options)
    else search.findNext(text, options)
  }
  const type = (text: string) => {
    setText(text)
    setFound(null)
    clearTimeout(later.current)
    later.current = window.setTimeout(() => look(text, true, true), pause)
  }
  const hear = (event: KeyboardEvent) => {
    if (event.key === "Escape") close()
    else if (event.key === "Enter") look(text, !event.shiftKey, false)
    else return
    event.preventDefault()
  }
  return (
    <div className="find" role="search">
      <input
        autoFocus
        aria-label="Find in the terminal"
        placeholder="Find"
        value={text}
        onKeyDown={hear}
        onChange={(event) => type(event.target.value)}
      />
      <small className="figures">{text && found && sayCount(found)}</small>
    </div>
  )
}
