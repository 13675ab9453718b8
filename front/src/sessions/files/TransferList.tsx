import { useEffect, useRef } from "react"

import type { ConflictPolicy, TransferJob } from "../../backend"
import { type Action, useActions } from "../../ui/actions"
import { giveKeyboard, useKeyboardAfter } from "../../ui/keyboard"
import { List } from "../../ui/List"
import { plain } from "../../ui/text"
import { useAction } from "../../ui/useAction"
import { isOffline, tabNow } from "../../workspace/workspace"
import { stopCopy, useOpenCopies } from "./openCopies"
import { ConflictChoice } from "./ConflictChoice"
import { Failures, TransferCells } from "./TransferCells"
import { type Line, inPlace, linesOf, summary } from "./transferLines"
import { connectFiles } from "./sessions"
import type { Row } from "./transferTally"
import { answer, clear as clearAway, goOn, pause, stop, tryAgain, useTally } from "./transfers"

interface TransferListProps {
  pane: string
  sessionId: string
  /** The host's name. */
  host: string
  /** The id of the selected line. */
  chosen: string | undefined
  choose: (id: string | undefined) => void
  /** Whether this pane has the focus. */
  inUse: boolean
  close: () => void
}

/** Longer reasons may not fit into their line. */
const longReason = 40

/** Whether a row has no room for why it failed. */
function hasMoreFailures(row: Row) {
  const [failure] = row.failures.values()
  return !!failure && (row.isFolder || failure.reason.length > longReason)
}

/** Shows all transfers of a file session, and its files that are open in other programs. It covers part of the
 *  lists. */
export function TransferList({ pane, sessionId, host, chosen, choose, inUse, close }: TransferListProps) {
  const tally = useTally(sessionId)
  const places = useRef(new Map<string, number>())
  const lines = inPlace(linesOf(tally, useOpenCopies(sessionId)), places.current)
  const line = lines.find(({ id }) => id === chosen)
  const { run, error } = useAction()
  const { done, failed } = tally.finished()
  const canClear = done.length + failed.length > 0
  const clear = {
    label: failed.length && !done.length ? "Clear failed" : "Clear finished",
    act: () => run(() => clearAway(sessionId).then(() => places.current.clear())),
  }

  const offered = useActions(() => {
    const [first, second] = line ? actionsOf(pane, sessionId, line, run) : []
    const remove = [first, second].find((action) => action?.label === "Stop")
    return [
      [first && first !== remove && { ...first, keys: "Enter" }, remove && { ...remove, keys: "Delete" }],
      [canClear && clear, { label: "Close transfers", keys: "Escape", act: close }],
    ]
  })
  useKeyboardAfter()
  // If a conflict is selected, its buttons already have the focus.
  useEffect(() => void (document.activeElement?.closest(".transfer-list") || giveKeyboard()), [])

  /** Returns the conflicts in the same folder, or those of single files that are copied in the same direction. */
  const alike = ({ direction, parentBatchId }: TransferJob) =>
    [...tally.asking.values()].flatMap(({ job }) =>
      job.parentBatchId === parentBatchId && job.direction === direction ? job.jobId : [],
    )
  /** Answers a conflict and selects the next one. After the last one, its file or folder stays selected. */
  const answerWith = (job: TransferJob) => (policy: ConflictPolicy, all: boolean) =>
    run(async () => {
      const { jobId, parentBatchId } = job
      const answered = all ? alike(job) : [jobId]
      if (parentBatchId) await answer(jobId, policy, all)
      else await Promise.all(answered.map((id) => answer(id, policy, false)))
      giveKeyboard()
      choose([...tally.asking.keys()].find((id) => !answered.includes(id)) ?? parentBatchId ?? jobId)
    })

  return (
    <section
      ref={offered}
      className={`transfer-list on-top ${lines.length ? "" : "is-empty"}`}
      aria-label="Transfers"
    >
      <header className="head">
        <h2>Transfers</h2>
        <span className="quiet">{summary(lines)}</span>
        {error && <span role="alert">{error}</span>}
        <button tabIndex={-1} disabled={!canClear} onClick={clear.act}>
          {clear.label}
        </button>
      </header>
      <List
        id={`transfers-${sessionId}`}
        label="Transfers"
        rows={lines}
        keyOf={({ id }) => id}
        chosen={chosen ?? null}
        choose={({ id }, press) => {
          choose(id)
          if (!("button" in press)) giveKeyboard() // the buttons of a conflict may have had the focus
        }}
        aside={!inUse}
        below={
          line?.asking ? (
            <ConflictChoice
              key={line.asking.job.jobId} // a click that waits must not answer the next conflict
              {...line.asking}
              pane={pane}
              host={plain(host)}
              alike={alike(line.asking.job).length}
              answer={answerWith(line.asking.job)}
            />
          ) : (
            line?.row && hasMoreFailures(line.row) && <Failures row={line.row} />
          )
        }
        foot={!lines.length && <p className="quiet none">No transfers</p>}
      >
        {(each) => (
          <TransferCells line={each} host={plain(host)} actions={actionsOf(pane, sessionId, each, run)} />
        )}
      </List>
    </section>
  )
}

/** Tries a transfer again. If the connection is lost, opens a new one, which also continues what was cut off. */
function retryIn(pane: string, sessionId: string, row: Row) {
  return isOffline(tabNow(pane)!.status) ? connectFiles(pane) : tryAgain(sessionId, row)
}

/** Returns the actions that are shown as buttons in a line. */
function actionsOf(pane: string, sessionId: string, line: Line, run: (act: () => unknown) => void): Action[] {
  const { state, row, copy } = line
  if (copy) return [{ label: "Stop", act: () => run(() => stopCopy(copy)) }]
  if (!row) return []
  const does = (label: string, act: (row: Row) => unknown) => ({ label, act: () => run(() => act(row)) })
  const retry = does("Retry", () => retryIn(pane, sessionId, row))
  if (state === "failed" || state === "stopped") return [retry]
  if (state === "done" || row.again) return []
  const hold = { running: does("Pause", pause), waiting: does("Pause", pause), paused: does("Resume", goOn) }
  return [hold[state as keyof typeof hold], does("Stop", stop)].filter((action) => !!action)
}
