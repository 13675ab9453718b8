import { type KeyboardEvent, type MouseEvent, type ReactNode, useRef } from "react"

import type { FileEntry, SessionTab } from "../../backend"
import type { Actions } from "../../ui/actions"
import { List } from "../../ui/List"
import { Questions } from "../../ui/questions"
import { plain } from "../../ui/text"
import { plainName } from "../../ui/paths"
import { openEntry } from "./openEntry"
import { noChoice, only } from "../../ui/choice"
import { takeCutBack, useCut } from "./clipboard"
import { Cells, Heads } from "./Columns"
import { dragFrom } from "./dragging"
import { type SideName, listsOf, otherSide, useSide } from "./lists"
import { useHidden } from "./order"
import { PathField } from "./PathField"

interface SideProps {
  tab: SessionTab
  side: SideName
  title: string
  /** Whether this list gets the focus when nothing else on the page has it. */
  owner: boolean
  className?: string
  /** Whether the files can't be reached yet. */
  isAway?: boolean
  actions: () => Actions[]
  /** Shown beside the path. */
  buttons?: ReactNode
  /** Shown beside an error message: a button that helps. */
  help?: ReactNode
  children?: ReactNode
}

const keyOf = ({ name }: FileEntry) => name

/** Returns whether an event comes from the list's own rows, and not from those of a question. */
const isRows = (target: EventTarget) => (target as Element).matches("[data-side] > .list > .rows")

/** One of the two file lists of a pane, with its path. */
export function Side({
  tab,
  side,
  title,
  owner,
  className = "",
  isAway = false,
  actions,
  buttons,
  help,
  children,
}: SideProps) {
  const pane = tab.id
  const folder = listsOf(pane)[side]
  const { choice, naming, problem, doing, path, typed } = folder.use()
  const cut = useCut(pane, side)
  useHidden()
  const rows = folder.rows()
  const isNew = naming !== null && !naming.name
  const frame = useRef<HTMLElement>(null)

  const press = (entry: FileEntry, event: MouseEvent | KeyboardEvent) => {
    if (!("button" in event)) return folder.press(entry.name, event, true)
    const isHeld = event.ctrlKey || event.shiftKey
    // Keep the other rows selected: the user may be about to drag them all, or to open their menu.
    const isOneOfThem = !isHeld && choice.all.has(entry.name)
    if (isOneOfThem) folder.choose({ ...choice, at: entry.name, from: entry.name })
    else folder.press(entry.name, event, false)
    if (event.type === "mousedown" && event.button === 0 && !isHeld)
      dragFrom(event.nativeEvent, pane, side, () => isOneOfThem && folder.choose(only(entry.name)))
  }

  /** Clears the selection on a click beside the rows: the menu is then about the folder. */
  const leaveRows = ({ target }: MouseEvent) => {
    if ((target as Element).matches("[data-side] > .list")) folder.choose(noChoice)
  }

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const { key, ctrlKey, altKey, target } = event
    // After a name, Enter is for that entry. While the host is disconnected, it would reconnect instead.
    const isForEntry = isAway && typed && key === "Enter"
    if (isRows(target) && !event.defaultPrevented && (isForEntry || folder.ignores(key)))
      return event.preventDefault()
    if (key.length > 1 && key !== "Shift") folder.endTyping()
    if (ctrlKey || altKey || !isRows(target)) return
    if (key === "Tab") {
      useSide.setState({ [pane]: otherSide[side] })
      frame
        .current!.parentElement!.querySelector<HTMLElement>(`[data-side=${otherSide[side]}] .rows`)!
        .focus()
    } else if (key === "Escape" && (problem || doing || (folder.isOpening && !isAway))) {
      folder.stay()
      folder.stop()
      folder.use.setState({ problem: null })
    } else if (key === "Escape") {
      if (!takeCutBack()) return
    } else if (key.length === 1) folder.type(key)
    else return
    event.preventDefault()
  }

  return (
    <section
      ref={frame}
      className={`side ${className} ${isAway ? "away" : ""}`}
      data-side={side}
      onFocus={() => useSide.setState({ [pane]: side })}
      onMouseDown={leaveRows}
      onKeyDown={onKeyDown}
    >
      <header className="head">
        <h2>{plain(title)}</h2>
        <PathField folder={folder} isAway={isAway} label={`Folder on ${title}`} />
        {buttons}
      </header>
      <Heads folder={folder} />
      <List
        id={`${pane}-${side}`}
        label={`Files on ${title}`}
        rows={isNew ? [naming, ...rows] : rows}
        keyOf={keyOf}
        chosen={isNew ? "" : choice.at}
        all={choice.all}
        choose={press}
        actions={() => (folder.now.naming ? [] : actions())}
        open={(entry) => openEntry(pane, side, entry)}
        rowHeight={24}
        rowClass={({ path }) => (cut.has(path) ? "is-cut" : "")}
        aside={!owner}
        foot={
          path !== null && !rows.length && !isNew && !doing && <p className="empty">This folder is empty</p>
        }
      >
        {(entry) => (
          <Cells folder={folder} entry={entry} naming={entry.name === naming?.name ? naming : null} />
        )}
      </List>
      {typed && (
        <p className="typed" role="status">
          {plainName(typed.text)}
          {!typed.isFound && <span className="quiet"> not found</span>}
        </p>
      )}
      {(problem || doing) && (
        <p className={problem ? "said" : "said doing"} role={problem ? "alert" : "status"}>
          {problem
            ? plainName(problem, 1000)
            : `${plainName(doing!)}…${folder.canStop ? " Escape stops it." : ""}`}
          {problem && help}
        </p>
      )}
      {children}
      <Questions place={`${pane}-${side}`} />
    </section>
  )
}
