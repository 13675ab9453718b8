import {
  SearchQuery,
  closeSearchPanel,
  findNext,
  findPrevious,
  getSearchQuery,
  openSearchPanel,
  replaceAll,
  replaceNext,
  setSearchQuery,
} from "@codemirror/search"
import type { EditorView } from "@codemirror/view"
import { type KeyboardEvent, useEffect, useState } from "react"

import { keepTabInside, useKeyboardAfter } from "../../ui/keyboard"
import "../../ui/Find.css"

interface FindProps {
  view: EditorView
  /** Whether to offer replacing. */
  replaces: boolean
  close: () => void
}

/** The most matches to count. */
const most = 999

function count(view: EditorView, query: SearchQuery): string {
  if (!query.valid) return ""
  const { from } = view.state.selection.main
  let all = 0
  let at = 0
  const cursor = query.getCursor(view.state)
  for (let found = cursor.next(); !found.done && all <= most; found = cursor.next()) {
    all++
    if (found.value.from <= from) at = all
  }
  if (!all) return "No results"
  return all > most ? `${most}+` : `${at || 1} of ${all}`
}

/** Finds and replaces text in a file. */
export function Find({ view, replaces, close }: FindProps) {
  const [text, setText] = useState("")
  const [by, setBy] = useState("")
  const [found, setFound] = useState("")
  useKeyboardAfter()
  useEffect(() => {
    openSearchPanel(view)
    const { search, replace } = getSearchQuery(view.state)
    setText(search)
    setBy(replace)
    return () => void closeSearchPanel(view)
  }, [view])

  const setQuery = (search: string, replace: string) => {
    const query = new SearchQuery({ search, replace, literal: true })
    setText(search)
    setBy(replace)
    view.dispatch({ effects: setSearchQuery.of(query) })
    return query
  }
  const act = (command: (view: EditorView) => boolean) => {
    command(view)
    setFound(count(view, getSearchQuery(view.state)))
  }
  /** Selects the first match at or after the start of the selection, so that typing on narrows the search down. */
  const type = (search: string) => {
    const query = setQuery(search, by)
    const { from } = view.state.selection.main
    view.dispatch({ selection: { anchor: from } })
    if (query.valid) act(findNext)
    else setFound("")
  }
  const onKeyDown = (event: KeyboardEvent, enter: (view: EditorView) => boolean) => {
    if (event.key === "Escape") close()
    else if (event.key === "Enter") act(event.shiftKey ? findPrevious : enter)
    else return
    event.preventDefault()
  }
  return (
    <div className="find" role="search" onKeyDown={keepTabInside}>
      <div>
        <input
          autoFocus
          aria-label="Find in file"
          placeholder="Find"
          value={text}
          onFocus={(event) => event.target.select()}
          onKeyDown={(event) => onKeyDown(event, findNext)}
          onChange={(event) => type(event.target.value)}
        />
        <small className="figures">{text && found}</small>
      </div>
      {replaces && (
        <div>
          <input
            aria-label="Replace with"
            placeholder="Replace with"
            value={by}
            onKeyDown={(event) => onKeyDown(event, replaceNext)}
            onChange={(event) => setQuery(text, event.target.value)}
          />
          <button tabIndex={-1} onClick={() => act(replaceNext)}>
            Replace
          </button>
          <button tabIndex={-1} onClick={() => act(replaceAll)}>
            Replace all
          </button>
        </div>
      )}
    </div>
  )
}
