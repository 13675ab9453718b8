import { type KeyboardEvent, useEffect, useMemo, useRef } from "react"

import { VirtualList } from "../../ui/VirtualList"
import { showTerminal } from "../../window/store"
import { FolderEditor } from "./FolderEditor"
import { HostEditor } from "./HostEditor"
import { HostLine } from "./HostLine"
import { useHosts } from "./store"
import { type Line, foundLines, treeLines } from "./tree"
import { edit, toggleFolder, useHostsView } from "./view"
import "./Hosts.css"

const lineId = (line: Line) => (line.kind === "host" ? line.host.id : line.folder.id)

export function HostsPage() {
  const { hosts, folders, unreadable, loading } = useHosts()
  const { query, chosen, closed, editing } = useHostsView()
  const search = useRef<HTMLInputElement>(null)

  const lines = useMemo(
    () =>
      query.trim() ? foundLines(hosts.values(), folders, query) : treeLines(hosts.values(), folders, closed),
    [hosts, folders, query, closed],
  )
  const active = Math.max(
    0,
    lines.findIndex((line) => lineId(line) === chosen),
  )
  const line = lines[active]

  const choose = (index: number) => {
    const next = lines[Math.min(Math.max(index, 0), lines.length - 1)]
    if (next) useHostsView.setState({ chosen: lineId(next) })
  }
  const open = (line: Line) =>
    line.kind === "host" ? showTerminal(line.host.id) : toggleFolder(line.folder.id)
  const change = (line: Line) => edit({ kind: line.kind, id: lineId(line) })

  useEffect(() => {
    if (!loading && !unreadable.length && hosts.size === 0 && folders.size === 0)
      edit({ kind: "host", id: null })
  }, [loading])

  const hear = (event: KeyboardEvent) => {
    const acts: Record<string, () => void> = {
      ArrowDown: () => choose(active + 1),
      ArrowUp: () => choose(active - 1),
      PageDown: () => choose(active + 15),
      PageUp: () => choose(active - 15),
      Enter: () => line && open(line),
      F2: () => line && change(line),
    }
    if (query) acts.Escape = () => useHostsView.setState({ query: "" })
    if (!query && line?.kind === "folder") {
      acts.ArrowLeft = () => toggleFolder(line.folder.id, false)
      acts.ArrowRight = () => toggleFolder(line.folder.id, true)
    }
    const act = event.ctrlKey || event.altKey ? undefined : acts[event.key]
    if (!act) return
    event.preventDefault()
    act()
  }

  const close = () => {
    edit(null)
    search.current?.focus()
  }

  return (
    <main className="hosts">
      <section>
        <header className="toolbar">
          <input
            ref={search}
            type="search"
            role="combobox"
            aria-expanded
            aria-controls="host-list"
            aria-activedescendant={line && `host-${lineId(line)}`}
            aria-label="Find a host"
            placeholder="Find a host"
            autoFocus
            onFocus={(event) => event.target.select()}
            spellCheck={false}
            value={query}
            onChange={(event) => useHostsView.setState({ query: event.target.value, chosen: "" })}
            onKeyDown={hear}
          />
          <button onClick={() => edit({ kind: "folder", id: null })}>New folder</button>
          <button className="primary" onClick={() => edit({ kind: "host", id: null })}>
            New host
          </button>
        </header>
        {unreadable.length > 0 && (
          <p role="alert" className="notice">
            Not everything could be opened: {unreadable[0]}
          </p>
        )}
        {lines.length > 0 ? (
          <VirtualList
            id="host-list"
            label="Hosts"
            count={lines.length}
            rowHeight={28}
            active={active}
            row={(index) => {
              const line = lines[index]!
              return (
                <HostLine
                  key={lineId(line)}
                  id={`host-${lineId(line)}`}
                  line={line}
                  chosen={index === active}
                  choose={() => choose(index)}
                  open={() => open(line)}
                  edit={() => change(line)}
                />
              )
            }}
          />
        ) : (
          !loading && <p className="empty">{query ? "No host has all of that." : "No hosts yet."}</p>
        )}
      </section>
      {editing?.kind === "host" && <HostEditor key={editing.id} id={editing.id} close={close} />}
      {editing?.kind === "folder" && <FolderEditor key={editing.id} id={editing.id} close={close} />}
    </main>
  )
}
