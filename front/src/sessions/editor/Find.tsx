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
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from "react"

import { Check } from "../../ui/Form"
import { keepTabInside, useKeyboardAfter } from "../../ui/keyboard"
import "../../ui/Find.css"

interface FindProps {
  view: EditorView
  /** Whether to offer replacing. */
  replaces: boolean
  /** Whether it was open before another tab was shown. The text then keeps the keyboard. */
  isBack: boolean
  /** Another one each time that the user opens it or goes back to it. */
  asked: object
  close: () => void
}

/** The most matches to count. */
const mostCountedMatches = 999

/** Returns the number of matches, and that of the selected one among them. */
function count({ state }: EditorView) {
  const query = getSearchQuery(state)
  const { from } = state.selection.main
  let all = 0
  let at = 0
  if (!query.valid) return { all, at }
  const cursor = query.getCursor(state)
  for (let found = cursor.next(); !found.done && all <= mostCountedMatches; found = cursor.next()) {
    all++
    if (found.value.from <= from) at = all
  }
  return { all, at }
}

const amount = (all: number) => (all > mostCountedMatches ? `${mostCountedMatches}+` : String(all))

function position(view: EditorView): string {
  const { all, at } = count(view)
  if (!all) return "No results"
  return all > mostCountedMatches ? amount(all) : `${at || 1} of ${all}`
}

/** Finds and replaces text in a file. */
export function Find({ view, replaces, isBack, asked, close }: FindProps) {
  const [query, setQuery] = useState(() => {
    const before = getSearchQuery(view.state)
    openSearchPanel(view) // looks for the selected text
    if (isBack) view.dispatch({ effects: setSearchQuery.of(before) })
    return getSearchQuery(view.state)
  })
  const field = useRef<HTMLInputElement>(null)
  const [found, setFound] = useState("")
  useKeyboardAfter()
  useEffect(() => {
    setFound(position(view))
    return () => void closeSearchPanel(view)
  }, [view])
  useLayoutEffect(() => {
    if (isBack) return
    field.current!.focus()
    field.current!.select()
  }, [asked])

  const change = (part: Partial<SearchQuery>) => {
    const { search, replace, caseSensitive } = query
    const changed = new SearchQuery({ search, replace, caseSensitive, literal: true, ...part })
    setQuery(changed)
    view.dispatch({ effects: setSearchQuery.of(changed) })
    return changed
  }
  const act = (command: (view: EditorView) => boolean) => {
    command(view)
    setFound(position(view))
  }
  const replaceEach = () => {
    const { all } = count(view)
    replaceAll(view)
    setFound(`${amount(all)} replaced`)
  }
  /** Selects the first match at or after the start of the selection, so that typing on narrows the search down. */
  const look = (part: Partial<SearchQuery>) => {
    const { valid } = change(part)
    const { from } = view.state.selection.main
    view.dispatch({ selection: { anchor: from } })
    if (valid) act(findNext)
    else setFound("")
  }
  const onEnter = (event: KeyboardEvent, enter: (view: EditorView) => boolean) => {
    if (event.key !== "Enter") return
    event.preventDefault()
    act(event.shiftKey ? findPrevious : enter)
  }
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== "Escape") return keepTabInside(event)
    event.preventDefault()
    close()
  }
  return (
    <div className="find" role="search" onKeyDown={onKeyDown}>
      <div>
        <input
          ref={field}
          aria-label="Find in file"
          placeholder="Find"
          value={query.search}
          onFocus={(event) => event.target.select()}
          onKeyDown={(event) => onEnter(event, findNext)}
          onChange={(event) => look({ search: event.target.value })}
        />
        <small className="figures">{query.search && found}</small>
        <Check
          label="Match case"
          checked={query.caseSensitive}
          change={(caseSensitive) => look({ caseSensitive })}
        />
      </div>
      {replaces && (
        <div>
          <input
            aria-label="Replace with"
            placeholder="Replace with"
            value={query.replace}
            onKeyDown={(event) => onEnter(event, replaceNext)}
            onChange={(event) => change({ replace: event.target.value })}
          />
          <button tabIndex={-1} onClick={() => act(replaceNext)}>
            Replace
          </button>
          <button tabIndex={-1} onClick={replaceEach}>
            Replace all
          </button>
        </div>
      )}
    </div>
  )
}
