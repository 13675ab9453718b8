import { useMemo, useState } from "react"

import { useHosts } from "./store"
import { addressOf, foundLines } from "./search"
import { treeLines } from "./tree"

interface JumpHostsProps {
  value: string[]
  change: (ids: string[]) => void
  /** The host that is reached through them. */
  target: string | null
}

/** The hosts on the way, in the order in which they are passed. */
export function JumpHosts({ value, change, target }: JumpHostsProps) {
  const { hosts, folders } = useHosts()
  const [query, setQuery] = useState("")
  const [active, setActive] = useState(0)

  const found = useMemo(() => {
    if (!query.trim()) return []
    const others = [...hosts.values()].filter((host) => host.id !== target && !value.includes(host.id))
    return foundLines(treeLines(others, folders, new Set()), folders, query)
      .flatMap((line) => (line.kind === "host" ? line.host : []))
      .slice(0, 6)
  }, [hosts, folders, query, value, target])

  const add = (id: string) => {
    change([...value, id])
    setQuery("")
    setActive(0)
  }

  return (
    <div className="jump-hosts">
      {value.map((id, index) => (
        <div key={id} className="jump-host">
          {index + 1}. {hosts.get(id)?.name ?? "a host that is gone"}
          <button
            type="button"
            className="plain"
            aria-label={`Don't go through ${hosts.get(id)?.name ?? "it"}`}
            onClick={() => change(value.filter((other) => other !== id))}
          >
            ×
          </button>
        </div>
      ))}
      <input
        role="combobox"
        aria-expanded={found.length > 0}
        aria-controls="jump-host-choice"
        placeholder={value.length ? "Then through …" : "None"}
        value={query}
        onChange={(event) => {
          setQuery(event.target.value)
          setActive(0)
        }}
        onKeyDown={(event) => {
          if (!found.length) return
          if (event.key === "Enter") add(found[active]!.id)
          else if (event.key === "ArrowDown") setActive((active + 1) % found.length)
          else if (event.key === "ArrowUp") setActive((active + found.length - 1) % found.length)
          else if (event.key === "Escape") setQuery("")
          else return
          event.preventDefault()
        }}
      />
      {found.length > 0 && (
        <div className="choice" role="listbox" id="jump-host-choice">
          {found.map((host, index) => (
            <div
              key={host.id}
              role="option"
              aria-selected={index === active}
              onMouseDown={(event) => {
                event.preventDefault()
                add(host.id)
              }}
            >
              {host.name} <small>{addressOf(host)}</small>
            </div>
          ))}
        </div>
      )}
    </div>
  )
}
