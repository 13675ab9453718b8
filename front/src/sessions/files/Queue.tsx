import { useEffect, useLayoutEffect, useRef, useState } from "react"

import type { ConflictPolicy } from "../../backend"
import { type Action, useActions } from "../../ui/actions"
import { ownsKeyboard, useKeyboardAfter } from "../../ui/keyboard"
import { type StateName, State } from "../../ui/State"
import { counted, plain, sizeText } from "../../ui/text"
import { useAction } from "../../ui/useAction"
import { plainName } from "./names"
import { QueueConflict } from "./QueueConflict"
import { amount, left } from "./transferTexts"
import type { Asking, Row, Tally } from "./transferTally"
import { answer, clear as clearAway, goOn, pause, stop, tryAgain, useTally } from "./transfers"

interface QueueProps {
  sessionId: string
  /** The host's name. */
  host: string
  /** The id of the line that has been chosen. */
  chosen: string | undefined
  choose: (id: string | undefined) => void
  close: () => void
}

/** A line that is shown: a file or a folder, or one file of a folder that asks. */
interface Line {
  id: string
  state: StateName
  row?: Row
  asking?: Asking
}

const order: StateName[] = ["asks", "running", "paused", "failed", "waiting", "stopped", "done"]

function linesOf({ rows, asking }: Tally): Line[] {
  const asks = [...asking].map(([id, asking]): Line => ({ id, state: "asks", asking }))
  const others = [...rows.values()].filter(({ id }) => !asking.has(id))
  const lines = others.map((row): Line => ({ id: row.id, state: row.load.state, row }))
  return [...asks, ...lines.sort((a, b) => order.indexOf(a.state) - order.indexOf(b.state))]
}

/** Of a folder that waits for answers, the files count that ask. */
const isCounted = ({ state, asking }: Line) => state !== "asks" || !!asking

/** "1 asks, 2 running, 1 paused, 1 failed" */
const summary = (lines: Line[]) =>
  (["asks", "running", "paused", "failed"] as const)
    .map((state) => [lines.filter((line) => line.state === state && isCounted(line)).length, state] as const)
    .filter(([count]) => count)
    .map(([count, state]) => `${count} ${state === "asks" && count > 1 ? "ask" : state}`)
    .join(", ")

/** Nothing moves while it's looked at: what is new comes last. */
function inPlace(lines: Line[], places: Map<string, number>): Line[] {
  for (const { id } of lines) if (!places.has(id)) places.set(id, places.size)
  return lines.sort((a, b) => places.get(a.id)! - places.get(b.id)!)
}

const rowHeight = 28
/** A chosen line that asks or has failed shows more below itself. */
const moreHeight = 87
const spare = 8
/** More letters than there may be room for. */
const longReason = 40

function hasMore({ asking, row }: Line) {
  const [failure] = row?.failures.values() ?? []
  return !!asking || (!!failure && (row!.isFolder || failure.reason.length > longReason))
}

/** All that is copied. It lies over the lists. */
export function Queue({ sessionId, host, chosen, choose, close }: QueueProps) {
  const tally = useTally(sessionId)
  const places = useRef(new Map<string, number>())
  const lines = inPlace(linesOf(tally), places.current)
  const { run, error } = useAction()
  const at = lines.findIndex(({ id }) => id === chosen)
  const line = lines[at]
  const frame = useRef<HTMLDivElement>(null)
  const [view, setView] = useState({ top: 0, height: 0 })
  const clear = {
    label:
      lines.some(({ state }) => state === "failed") && !tally.finished().done.length
        ? "Clear failed"
        : "Clear done",
    act: () => run(() => clearAway(sessionId).then(() => places.current.clear())),
  }

  const offered = useActions(() => {
    const [first, second] = line ? actionsOf(sessionId, line, run) : []
    const remove = [first, second].find((action) => action?.label === "Stop")
    return [
      [first && first !== remove && { ...first, keys: "Enter" }, remove && { ...remove, keys: "Delete" }],
      [clear, { label: "Close the queue", keys: "Escape", act: close }],
    ]
  })
  useKeyboardAfter()
  useEffect(() => {
    // A question that is chosen has it already.
    if (!frame.current!.contains(document.activeElement)) frame.current!.focus()
  }, [])

  useLayoutEffect(() => {
    const rows = frame.current!
    const look = () => setView({ top: rows.scrollTop, height: rows.clientHeight })
    const resized = new ResizeObserver(look)
    resized.observe(rows)
    rows.addEventListener("scroll", look, { passive: true })
    return () => resized.disconnect()
  }, [])

  const more = line && hasMore(line) ? moreHeight : 0
  useLayoutEffect(() => {
    const rows = frame.current!
    if (at < 0) return
    const top = at * rowHeight
    const bottom = top + rowHeight + more
    rows.scrollTop = Math.min(top, Math.max(rows.scrollTop, bottom - rows.clientHeight))
  }, [at, more])

  const step = (by: number) => {
    const next = lines[Math.max(0, at + by)]
    if (next) choose(next.id)
    frame.current!.focus()
  }

  /** The next question follows at once. */
  const answerWith = (id: string) => (policy: ConflictPolicy, whole: boolean) =>
    run(async () => {
      await answer(id, policy, whole)
      frame.current!.focus()
      choose([...tally.asking.keys()].find((other) => other !== id))
    })

  const first = Math.max(0, Math.floor((view.top - more) / rowHeight) - spare)
  const end = Math.ceil((view.top + view.height) / rowHeight) + spare
  return (
    <section
      ref={offered}
      className="queue on-top"
      aria-label="Queue"
      onKeyDown={(event) => {
        const by = { ArrowDown: 1, ArrowUp: -1 }[event.key]
        if (!by || event.ctrlKey || event.altKey) return
        event.preventDefault()
        step(by)
      }}
    >
      <header className="head">
        <h2>Queue</h2>
        <span className="quiet">{summary(lines)}</span>
        {error && <span role="alert">{error}</span>}
        <button tabIndex={-1} onClick={clear.act}>
          {clear.label}
        </button>
      </header>
      <div className="rows" role="listbox" aria-label="Transfers" tabIndex={0} ref={frame} {...ownsKeyboard}>
        {!lines.length && <p className="quiet">Nothing is being copied.</p>}
        <div style={{ height: lines.length * rowHeight + more }}>
          <div style={{ transform: `translateY(${first * rowHeight + (at < first ? more : 0)}px)` }}>
            {lines.slice(first, end).map((each) => (
              <div
                key={each.id}
                role="option"
                aria-selected={each === line}
                aria-label={plainName(each.asking?.name ?? each.row!.name)}
                className="transfer"
                onMouseDown={() => choose(each.id)}
              >
                <Cells line={each} host={plain(host)} actions={actionsOf(sessionId, each, run)} />
                {each === line && each.asking && (
                  <QueueConflict {...each.asking} host={plain(host)} answer={answerWith(each.id)} />
                )}
                {each === line && each.row && more > 0 && <Failures row={each.row} />}
              </div>
            ))}
          </div>
        </div>
      </div>
    </section>
  )
}

/** What the buttons of a line do. */
function actionsOf(sessionId: string, { state, row }: Line, run: (act: () => unknown) => void): Action[] {
  if (!row) return []
  const does = (label: string, act: (row: Row) => unknown) => ({ label, act: () => run(() => act(row)) })
  const retry = does("Try again", () => tryAgain(sessionId, row))
  if (state === "failed" || state === "stopped") return [retry]
  if (state === "done" || row.again) return []
  const hold = { running: does("Pause", pause), waiting: does("Pause", pause), paused: does("Go on", goOn) }
  return [hold[state as keyof typeof hold], does("Stop", stop)].filter((action) => !!action)
}

interface CellsProps {
  line: Line
  host: string
  actions: Action[]
}

function Cells({ line: { state, row, asking }, host, actions }: CellsProps) {
  const direction = asking?.job.direction ?? row!.load.direction
  const owner = direction === "upload" ? host : "This computer"
  return (
    <div className="cells">
      <State is={state} />
      <span className="word">{state}</span>
      <span className="name">
        {plainName(asking?.name ?? row!.name)} {row && <Files row={row} />}
      </span>
      <span className="quiet way">
        {direction === "upload" ? "to" : "from"} {host}
      </span>
      {asking && <span className="wide">{owner} has a file of this name.</span>}
      {row && <Amounts row={row} state={state} />}
      {/* A button that goes when it's pressed mustn't take the keyboard along. */}
      <span className="acts" onMouseDown={(event) => event.preventDefault()}>
        {actions.map(({ label, act }) => (
          <button key={label} className="plain" tabIndex={-1} onClick={act}>
            {label}
          </button>
        ))}
      </span>
    </div>
  )
}

function Files({ row: { isFolder, load } }: { row: Row }) {
  const { files, jobs, skipped, unfinished } = load
  const facts = [
    isFolder &&
      (unfinished || jobs.failed ? `${jobs.completed} of ${counted(files, "file")}` : counted(files, "file")),
    skipped > 0 && (isFolder ? `${skipped} skipped` : "skipped"),
    isFolder && jobs.failed > 0 && `${jobs.failed} failed`,
  ]
  return <span className="quiet">{facts.filter(Boolean).join(", ")}</span>
}

function Amounts({ row, state }: { row: Row; state: StateName }) {
  const { copied, bytes, pace } = row.load
  const [failure] = row.failures.values()
  if (state === "failed" && failure)
    return (
      <span className="wide failed" title={plain(failure.reason, 1000)}>
        {plain(failure.reason, 1000)}
      </span>
    )
  const time = state === "running" && pace.left()
  const over = state === "done"
  return (
    <>
      <span className={over || state === "stopped" ? "" : `bar ${state}`}>
        <i style={{ width: `${bytes ? (100 * copied) / bytes : 0}%` }} />
      </span>
      <span className="quiet figures">
        {over ? sizeText(bytes) : amount(copied, bytes)}
        {time && `, ${left(time)}`}
      </span>
    </>
  )
}

/** The files of a folder that couldn't be copied, with the reasons. */
const Failures = ({ row }: { row: Row }) => (
  <ul className="failures">
    {[...row.failures].map(([id, { name, reason }]) => (
      <li key={id}>
        {plainName(name)} <span className="failed">{plain(reason, 1000)}</span>
      </li>
    ))}
    {row.load.jobs.failed > row.failures.size && <li>and {row.load.jobs.failed - row.failures.size} more</li>}
  </ul>
)
