import type { SearchAddon } from "@xterm/addon-search"
import { type KeyboardEvent, useEffect, useState } from "react"

import { useKeyboardAfter } from "../../ui/keyboard"
import { currentPalette } from "../../ui/theme"
import "../../ui/Find.css"

/** Finds text in what a terminal has printed. */
export function Find({ search, close }: { search: SearchAddon; close: () => void }) {
  const [text, setText] = useState("")
  const [found, setFound] = useState({ resultIndex: -1, resultCount: 0 })
  useKeyboardAfter()
  useEffect(() => {
    const results = search.onDidChangeResults(setFound)
    return () => {
      results.dispose()
      search.clearDecorations()
    }
  }, [search])

  const look = (text: string, back: boolean, incremental: boolean) => {
    const [, , , yellow] = currentPalette().ansi
    const marks = { matchOverviewRuler: yellow!, activeMatchColorOverviewRuler: yellow! }
    const options = {
      incremental,
      decorations: { ...marks, matchBackground: "#6d5a2e", activeMatchBackground: "#b08530" },
    }
    if (back) search.findPrevious(text, options)
    else search.findNext(text, options)
  }
  const hear = (event: KeyboardEvent) => {
    if (event.key === "Escape") close()
    else if (event.key === "Enter") look(text, !event.shiftKey, false)
    else return
    event.preventDefault()
  }
  const { resultIndex, resultCount } = found
  return (
    <div className="find" role="search">
      <input
        autoFocus
        aria-label="Find in the terminal"
        placeholder="Find"
        value={text}
        onKeyDown={hear}
        onChange={(event) => {
          setText(event.target.value)
          look(event.target.value, true, true)
        }}
      />
      <small className="figures">
        {text && (resultCount ? `${resultIndex + 1} of ${resultCount}` : "nothing")}
      </small>
    </div>
  )
}
