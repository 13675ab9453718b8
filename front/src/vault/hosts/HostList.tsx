import { type KeyboardEvent, type MouseEvent, type ReactNode, useMemo, useRef, useState } from "react"

import type { Actions } from "../../ui/actions"
import { choose, noChoice, only, toggle } from "../../ui/choice"
import { ownsKeyboard } from "../../ui/keyboard"
import { List, rowId } from "../../ui/List"
import { State } from "../../ui/State"
import { useCursor } from "../../ui/useCursor"
import { useEveryMinute } from "../../ui/useEveryMinute"
import { ago, counted, plain } from "../../ui/text"
import { type HostState, useHostStates } from "../../workspace/paneState"
import { UnreadableEntries } from "../Unreadable"
import { useKeys } from "../keys/store"
import { parseAddress } from "./address"
import { addressOf, foundLines, linesAt, marked } from "./search"
import { useHosts } from "./store"
import { type Line, idOf, parentOf, pathNameOf, treeLines } from "./tree"
import { type ListView, openAround, toggleFolder, useClosedFolders } from "./view"
import "./Hosts.css"

/** The last line of a search offers to create a host with the typed address. */
type Row = Line | { kind: "new"; address: string }

const keyOf = (row: Row) => (row.kind === "new" ? "new" : idOf(row))
const folderOf = (row: Row | undefined) => (row && row.kind !== "new" ? parentOf(row) : null)
/** The folder that a row is in; for a folder, its own id. */
const groupOf = (row: Row) => {
  if (row.kind === "folder") return row.folder.id
  return row.kind === "host" && row.depth ? row.host.folderId : null
}

interface HostListProps {
  view: ListView
  change: (change: Partial<ListView>) => void
  open: (hostId: string) => unknown
  /** Creates a host with an address. */
  create: (address: string) => unknown
  /** Further actions for a line, in groups. The first group is that of "Connect". */
  more: (line: Line | undefined) => Actions[]
  /** Returns the actions for several selected lines. Without it, only one line can be selected. */
  together?: (lines: Line[]) => Actions[]
  /** Shown beside the field. */
  beside?: ReactNode
  /** Help for users without hosts. */
  help?: ReactNode
  /** Another pane beside it has the keyboard. */
  aside?: boolean
}

/** Finds a host and opens it. Without a query, it shows all in their folders. */
export function HostList({
  view: { query, chosen },
  change,
  open,
  create,
  more,
  together,
  beside,
  help,
  aside,
}: HostListProps) {
  const { hosts, unreadable, error, loading } = useHosts()
  const states = useHostStates()
  const rows = useRows(query)
  // It stays while the list is shown, as an agent may use other hosts just when the user presses Enter.
  const first = useRef<string>(undefined)
  if (!query && !loading) first.current ??= rows[0] && keyOf(lastUsed(rows)!)
  const cursor = chosen || (query ? undefined : first.current)
  const row = useCursor(cursor, rows, keyOf, folderOf) ?? (query ? rows[0] : lastUsed(rows))
  const at = row ? keyOf(row) : null
  const selection = useSelection(rows, at)
  const isOnlyRow = selection.all.size === 1 && selection.all.has(at!)
  const several = together && selection.all.size && !isOnlyRow ? selection.all : undefined
  const knowsSystems = useMemo(() => [...hosts.values()].some(({ os }) => os), [hosts])
  useEveryMinute()

  const act = (row: Row) => {
    if (row.kind === "host") return open(row.host.id)
    if (row.kind === "new") return create(row.address)
    change({ query: "", chosen: row.folder.id })
    toggleFolder(row.folder.id, query ? true : undefined)
  }
  const actions = (place: Row | undefined): Actions[] => {
    const selected = rows.flatMap((row) =>
      place && row.kind !== "new" && several?.has(keyOf(row)) ? row : [],
    )
    const select = {
      label: at && selection.all.has(at) ? "Deselect" : "Select",
      keys: "Ctrl+Space",
      act: selection.toggle,
    }
    if (selected.length > 1) return [...together!(selected), [select]]
    const row = selected[0] ?? place // the cursor may be on another row
    const [first = [], ...others] = more(row?.kind === "new" ? undefined : row)
    return [
      [row && { label: labelOf(row, query), keys: "Enter", act: () => act(row) }, ...first],
      ...others,
      [row && together && select],
    ]
  }

  /** Closes a folder, or else goes to the one around the row. */
  const goOut = () => {
    const around = rows.find((other) => keyOf(other) === folderOf(row))
    if (row?.kind === "folder" && row.open) toggleFolder(row.folder.id, false)
    else if (around) change({ chosen: keyOf(around) })
  }
  /** Shows all hosts again, and stays on the row that was found. */
  const endSearch = () => {
    openAround(folderOf(row))
    change({ query: "", chosen: at ?? "" })
  }
  /** Whether Delete still has text to delete. Holding it down until the end doesn't go on with the host. */
  const editsText = ({ key, repeat, currentTarget }: KeyboardEvent<HTMLInputElement>) =>
    key === "Delete" && (repeat || currentTarget.selectionStart! < query.length)

  const field = (
    <header className="head">
      <input
        type="search"
        role="combobox"
        aria-expanded
        aria-controls="hosts"
        aria-activedescendant={row && rowId("hosts", keyOf(row))}
        aria-label="Find a host"
        placeholder="Find a host"
        spellCheck={false}
        value={query}
        {...(!aside && ownsKeyboard)}
        onFocus={(event) => event.target.select()}
        onChange={(event) => change({ query: event.target.value, chosen: "" })}
        onKeyDown={(event) => {
          if (editsText(event)) return event.stopPropagation()
          if (event.key === "Escape" && query) endSearch()
          else if (event.key === "ArrowLeft" && !query) goOut()
          else if (event.key === "ArrowRight" && !query)
            row?.kind === "folder" && toggleFolder(row.folder.id, true)
          else return
          event.preventDefault()
        }}
      />
      {beside}
    </header>
  )
  const nothing = rows.length === 0 && !loading && (query ? "No matching hosts." : "No hosts yet.")
  return (
    <List
      id="hosts"
      label="Hosts"
      className={query || knowsSystems ? "hosts" : "hosts is-brief"}
      head={field}
      rows={rows}
      keyOf={keyOf}
      chosen={at}
      {...(several && { all: several })}
      {...(!query && { groupOf })}
      choose={(row, press) => {
        selection.press(keyOf(row), press)
        change({ chosen: keyOf(row) })
      }}
      actions={actions}
      open={act}
      foot={
        <>
          {error && <p role="alert">{error}</p>}
          <UnreadableEntries entries={unreadable} />
          {nothing && (
            <div className="empty">
              {nothing} {!query && help}
            </div>
          )}
        </>
      }
    >
      {(row) => (
        <Cells
          row={row}
          query={query}
          connection={row.kind === "host" ? states.get(row.host.id) : undefined}
        />
      )}
    </List>
  )
}

/** The rows that match a query, or all. */
function useRows(query: string): Row[] {
  const { hosts, folders } = useHosts()
  const { identities } = useKeys() // some hosts are found by their identity's user
  const { value: closed } = useClosedFolders()
  return useMemo((): Row[] => {
    const lines = treeLines(hosts.values(), folders, new Set(query ? [] : closed))
    if (!query.trim()) return lines
    const found = foundLines(lines, folders, query)
    const there = linesAt(lines, query)
    const isNew = !/\s/.test(parseAddress(query).host) && !there.length
    return isNew ? [...found, { kind: "new", address: query.trim() }] : found.length ? found : there
  }, [hosts, folders, identities, query, closed])
}

/** Manages which rows are selected. `at` is the key of the row with the cursor. */
function useSelection(rows: readonly Row[], at: string | null) {
  const [last, setLast] = useState(noChoice)
  // If something else has moved the cursor, or the selected rows are gone, only the cursor's row is selected.
  const isThere = !last.all.size || rows.some((row) => last.all.has(keyOf(row)))
  const choice = last.at === at && isThere ? last : at === null ? noChoice : only(at)
  return {
    all: choice.all,
    press(key: string, event: MouseEvent | KeyboardEvent) {
      const isMouse = "button" in event
      const opensMenu = isMouse && event.button === 2 && choice.all.has(key)
      // A range of hosts leaves out the folders that begin in it, with all that is in them.
      const hosts = rows.filter(({ kind }) => kind === "host")
      const isRangeOfHosts = [choice.from, key].every((end) => hosts.some((row) => keyOf(row) === end))
      const names = (isRangeOfHosts ? hosts : rows).map((row) => ({ name: keyOf(row) }))
      setLast(opensMenu ? { ...choice, at: key } : choose(names, choice, key, event, !isMouse))
    },
    toggle: () => at !== null && setLast(toggle(choice, at)),
  }
}

/** What Enter does with a row. */
function labelOf(row: Row, query: string) {
  if (row.kind === "folder") return row.open && !query ? "Collapse" : "Expand"
  return row.kind === "host" ? "Connect" : "New host"
}

/** The host used last, because users most often want it again. */
const lastUsed = (rows: Row[]) => {
  const usedAt = (row: Row | undefined) => (row?.kind === "host" && row.host.lastUsedAt) || 0
  return rows.reduce((last, row) => (usedAt(row) > usedAt(last) ? row : last), rows[0])
}

const Marked = ({ text, query }: { text: string; query: string }) =>
  marked(plain(text), query).map((part, index) => (index % 2 ? <mark key={index}>{part}</mark> : part))

interface CellsProps {
  row: Row
  query: string
  /** The state of the host's sessions, if it has any. */
  connection: HostState | undefined
}

function Cells({ row, query, connection }: CellsProps) {
  const folders = useHosts(({ folders }) => folders)
  if (row.kind === "new")
    return (
      <span className="new-host">
        New host at <b>{plain(row.address)}</b>
      </span>
    )
  const indent = { paddingLeft: row.depth * 16 }
  const around = query && plain(pathNameOf(parentOf(row), folders))
  if (row.kind === "folder")
    return (
      <>
        <b style={indent}>
          {query ? (
            <i />
          ) : (
            <i onClick={() => toggleFolder(row.folder.id)} onDoubleClick={(event) => event.stopPropagation()}>
              {row.open ? "▾" : "▸"}
            </i>
          )}
          <Marked text={row.folder.name} query={query} />
        </b>
        <small title={around}>{query && (around || "folder")}</small>
        <code />
        <time className="at-end">{counted(row.count, "host")}</time>
      </>
    )
  const { name, lastUsedAt, os } = row.host
  return (
    <>
      <span style={indent}>
        <i {...(connection && { role: "img", "aria-label": connection.word, title: connection.word })}>
          {connection && <State is={connection.state} />}
        </i>
        <Marked text={name} query={query} />
      </span>
      {query ? (
        <small title={around}>{around}</small>
      ) : (
        <small title={plain(os?.prettyName ?? "")}>{plain(os?.id ?? "")}</small>
      )}
      <code>
        <Marked text={addressOf(row.host)} query={query} />
      </code>
      <time className="at-end">{lastUsedAt && ago(lastUsedAt)}</time>
    </>
  )
}
