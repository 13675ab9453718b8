import { useMemo, useState } from "react"

import { folded, plain } from "../../ui/text"
import { distinctName } from "./distinctName"
import { addressOf, foundLines } from "./search"
import { useHosts } from "./store"
import { type Line, distanceTo, group, idOf, nameOf, treeLines } from "./tree"
import "./FindLine.css"

interface FindLineProps {
  label: string
  placeholder: string
  /** Whether a host or a folder may be chosen. */
  offers: (line: Line) => boolean
  choose: (line: Line) => void
  /** If several hosts have the same name, those nearest to this folder are offered first. */
  near?: string | null
  autoFocus?: boolean
}

/** More would cover the fields below. */
const mostFoundLines = 6

const lineId = (line: Line) => `found-${idOf(line)}`

/** A field that finds a host or a folder by what is typed, and offers it below. */
export function FindLine({ label, placeholder, offers, choose, near = null, autoFocus }: FindLineProps) {
  const vault = useHosts()
  const { hosts, folders } = vault
  const [query, setQuery] = useState("")
  const [active, setActive] = useState(0)

  const all = useMemo(
    () => (query.trim() ? foundLines(treeLines(hosts.values(), folders, new Set()), folders, query) : []),
    [hosts, folders, query],
  )
  const far = (line: Line) => distanceTo(line, near, folders)
  const offered = [...group(all.filter(offers), nameOf).values()].flatMap((same) =>
    same.sort((a, b) => far(a) - far(b)),
  )
  const found = offered.slice(0, mostFoundLines)

  const search = (query: string) => {
    setQuery(query)
    setActive(0)
  }
  const take = (line: Line) => {
    choose(line)
    search("")
  }
  /** A name that was typed in full counts as selected if no other line has it. */
  const leave = () => {
    const [line, another] = offered.filter((line) => folded(nameOf(line)) === folded(query.trim()))
    if (line && !another) take(line)
  }
  const wrong = query.trim() && (found.length ? "Choose one from the list." : "No matches.")
  return (
    <div className="find-line">
      <input
        ref={(field) => field?.setCustomValidity(wrong)}
        autoFocus={autoFocus}
        onBlur={leave}
        role="combobox"
        aria-label={label}
        aria-expanded={found.length > 0}
        aria-controls="found-lines"
        aria-activedescendant={found[active] && lineId(found[active])}
        placeholder={placeholder}
        spellCheck={false}
        value={query}
        onChange={(event) => search(event.target.value)}
        onKeyDown={(event) => {
          if (!found.length) return
          if (event.key === "Enter") take(found[active]!)
          else if (event.key === "ArrowDown") setActive((active + 1) % found.length)
          else if (event.key === "ArrowUp") setActive((active + found.length - 1) % found.length)
          else if (event.key === "Escape") search("")
          else return
          event.preventDefault()
        }}
      />
      {found.length > 0 && (
        <div className="choice" role="listbox" id="found-lines">
          {found.map((line, index) => (
            <div
              key={idOf(line)}
              id={lineId(line)}
              role="option"
              aria-selected={index === active}
              onMouseDown={(event) => {
                event.preventDefault()
                take(line)
              }}
            >
              {plain(distinctName(idOf(line), vault) ?? nameOf(line))}{" "}
              <small>{line.kind === "host" ? addressOf(line.host) : "folder"}</small>
            </div>
          ))}
        </div>
      )}
    </div>
  )
}
