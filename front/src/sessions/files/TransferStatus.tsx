import { useEffect } from "react"

import { useActions } from "../../ui/actions"
import { say } from "../../ui/screenReader"
import { State } from "../../ui/State"
import { clock, counted, plain, sizeText } from "../../ui/text"
import { plainName } from "../../ui/paths"
import { useOpenCopies } from "./openCopies"
import { TransferList } from "./TransferList"
import { useOpenTransfers } from "./openTransfers"
import { amount, copiedOf, failedOf, left } from "./transferTexts"
import { type Row, type Tally, isOtherVersion, worstOf } from "./transferTally"
import { useTally } from "./transfers"
import "./Transfers.css"

interface TransferStatusProps {
  pane: string
  sessionId: string
  /** The host's name. */
  host: string
  /** Whether this pane has the focus. */
  inUse: boolean
}

/** Shows the current transfer in the line at the bottom, with a button that opens all transfers. */
export function TransferStatus({ pane, sessionId, host, inUse }: TransferStatusProps) {
  const tally = useTally(sessionId)
  const list = useOpenTransfers((all) => all[pane])
  const open = !!list
  const choose = (chosen: string | undefined) => useOpenTransfers.setState({ [pane]: { chosen } })
  const close = () => useOpenTransfers.setState({ [pane]: undefined })
  const ask = () => choose([...tally.asking.keys()][0] ?? tally.finished().failed[0]?.id)
  const toggle = () => (open ? close() : ask())
  // Offered in the whole pane, so that the shortcut also works while a list has the focus.
  const actions = useActions(() => [
    [{ label: open ? "Close transfers" : "Transfers", keys: "Ctrl+J", act: toggle }],
  ])
  const asks = tally.asking.size
  const copies = useOpenCopies(sessionId).length
  return (
    <>
      {list && <TransferList {...{ pane, sessionId, host, choose, inUse, close }} chosen={list.chosen} />}
      <footer className="status-line" ref={(line) => actions(line!.parentElement)}>
        <Now tally={tally} host={plain(host)} open={ask} choose={choose} />
        {/* Not before the figures: their width changes, and a click would miss a button that moves. */}
        {asks > 0 && <Count is="asks" word={asks === 1 ? "conflict" : "conflicts"} count={asks} open={ask} />}
        {copies > 0 && (
          <button className="plain" tabIndex={-1} onClick={ask}>
            {counted(copies, "open file")}
          </button>
        )}
        <button tabIndex={-1} title="Ctrl+J" aria-pressed={open} onClick={toggle}>
          Transfers
        </button>
      </footer>
    </>
  )
}

interface CountProps {
  is: "asks" | "failed"
  word: string
  count: number
  open: () => void
}

/** Opens the transfers at the first one that needs the user. */
const Count = ({ is, word, count, open }: CountProps) => (
  <button className={`plain ${is}`} tabIndex={-1} onClick={open}>
    <State is={is} />
    {count} {word}
  </button>
)

const active = ["running", "waiting", "asks", "paused"] as const

interface NowProps {
  tally: Tally
  host: string
  open: () => void
  /** Opens the transfers at the one with this id. */
  choose: (id: string) => void
}

/** Shows what is being copied, or else the result of the last transfer. */
function Now({ tally: { rows: all, last, asking }, host, open, choose }: NowProps) {
  const rows = [...all.values()]
  for (const state of active) {
    const row = rows.find(({ load }) => load.state === state)
    if (!row) continue
    const where = whereTo(row, host)
    const conflict =
      state === "asks" && [...asking.values()].find(({ job }) => job.direction === row.load.direction)
    const props = conflict
      ? {
          title: `${plainName(conflict.name)} ${isOtherVersion(conflict) ? "was also changed" : "already exists"} on ${where}`,
          detail: "",
          ask: () => choose(conflict.job.jobId),
        }
      : { title: `${state === "paused" ? "Paused: copying" : "Copying"} to ${where}`, detail: row.current }
    return <Copying row={row} {...props} />
  }
  const failed = rows.filter(({ load }) => load.state === "failed")
  const shown = failed.findLast(({ group }) => group === last?.group) ?? last
  const others = failed.filter((row) => row !== shown).length
  return (
    <>
      {shown && <Over row={shown} host={host} />}
      <span className="rest" />
      {others > 0 && <Count is="failed" word="failed" count={others} open={open} />}
    </>
  )
}

const whereTo = ({ load }: Row, host: string) => (load.direction === "upload" ? host : "this computer")

interface CopyingProps {
  row: Row
  title: string
  detail: string
  /** Opens the question that the copy waits for. */
  ask?: () => void
}

function Copying({ row, title, detail, ask }: CopyingProps) {
  // If some files of the group are paused, show only this one.
  const { state, files, jobs, copied, bytes, pace } = row.group.jobs.paused ? row.load : row.group
  const time = pace.left()
  useEffect(() => {
    if (ask) say(title)
  }, [!!ask && title])
  return (
    <>
      <i className="progress" style={{ width: `${bytes ? (100 * copied) / bytes : 0}%` }} />
      <State is={state} />
      {ask ? (
        <button className="plain title" tabIndex={-1} onClick={ask}>
          {title}
        </button>
      ) : (
        <b>{title}</b>
      )}
      {files > 1 && (
        <span>
          {jobs.completed} of {files} files
        </span>
      )}
      <span className="rest">{plainName(detail)}</span>
      <span className="figures">{amount(copied, bytes)}</span>
      {state === "running" && pace.isStalled(bytes) && <span className="figures">no progress</span>}
      {pace.speed >= 1 && <span className="figures">{sizeText(Math.round(pace.speed))}/s</span>}
      {time && <b className="figures">{left(time)}</b>}
    </>
  )
}

const over = {
  done: "Copied",
  skipped: "Nothing copied",
  stopped: "Stopped copying",
  failed: "Couldn’t copy",
}

function Over({ row, host }: { row: Row; host: string }) {
  const { state, items, files, skipped, endedAt } = row.group
  const isAllSkipped = files > 0 && skipped === files
  const failure = worstOf(row)
  const facts = [
    items <= 1 && plainName(row.name),
    !isAllSkipped && copiedOf(row.group),
    skipped > 0 && (files > 1 ? `${skipped} skipped` : "skipped"),
    endedAt && `at ${clock(endedAt)}`,
  ]
  return (
    <>
      <State is={failure ? "failed" : state} />
      <b key={endedAt} role="status">
        {over[failure ? "failed" : isAllSkipped ? "skipped" : (state as keyof typeof over)] ?? over.done} to{" "}
        {whereTo(row, host)}
      </b>
      {failure ? (
        <>
          <span>{failedOf(row)}</span>
          <span className="failed" role="alert">
            {plain(failure.reason, 1000)}
          </span>
        </>
      ) : (
        <span>{facts.filter(Boolean).join(", ")}</span>
      )}
    </>
  )
}
