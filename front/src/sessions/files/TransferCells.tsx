import type { WatchedCopy } from "../../backend"
import type { Action } from "../../ui/actions"
import { RowButton } from "../../ui/List"
import { nameOf, plainName } from "../../ui/paths"
import { type StateName, State } from "../../ui/State"
import { counted, plain, sizeText } from "../../ui/text"
import { programName } from "./ChooseProgram"
import { type Line, wordOf } from "./transferLines"
import { amount, left } from "./transferTexts"
import { type Row, isOtherVersion, worstOf } from "./transferTally"

interface TransferCellsProps {
  line: Line
  host: string
  actions: Action[]
}

const copyText = ({ state }: WatchedCopy, host: string) =>
  ({
    same: "Saved changes are uploaded.",
    changed: "Your last changes aren’t uploaded yet.",
    away: "Your last changes will be uploaded after reconnecting.",
    uploading: "Uploading your changes…",
    conflict: `It was also changed on ${host}.`,
    left: `${host} has another version.`,
  })[state]

/** The columns of a line in the list of transfers. */
export function TransferCells({ line: { state, row, asking, copy }, host, actions }: TransferCellsProps) {
  const direction = asking?.job.direction ?? row?.load.direction
  const owner = direction === "upload" ? host : "This computer"
  return (
    <div className="cells">
      <State is={state} />
      <span className="word">{wordOf(state)}</span>
      <span className="name">
        {plainName(copy ? nameOf(copy.remotePath) : (asking?.name ?? row!.name))} {row && <Files row={row} />}
      </span>
      <span className="quiet way">
        {direction === "upload" ? "to" : "from"} {host}
      </span>
      {asking && (
        <span className="wide asking">
          {isOtherVersion(asking)
            ? `It was also changed on ${host}.`
            : `${owner} already has an item with this name.`}
        </span>
      )}
      {copy && (
        <span className="wide">
          In {programName(copy.programPath)}. {copyText(copy, host)}
        </span>
      )}
      {row && <Amounts row={row} state={state} />}
      <span className="acts">
        {actions.map(({ label, act }) => (
          <RowButton key={label} className="plain" onClick={act}>
            {label}
          </RowButton>
        ))}
      </span>
    </div>
  )
}

function Files({ row: { isFolder, load } }: { row: Row }) {
  const { files, jobs, skipped } = load
  const facts = [
    isFolder && (jobs.completed < files ? `${jobs.completed} of ` : "") + counted(files, "file"),
    skipped > 0 && (isFolder ? `${skipped} skipped` : "skipped"),
    isFolder && jobs.failed > 0 && `${jobs.failed} failed`,
  ]
  return <span className="quiet">{facts.filter(Boolean).join(", ")}</span>
}

function Amounts({ row, state }: { row: Row; state: StateName }) {
  const { copied, bytes, pace } = row.load
  const failure = worstOf(row)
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

/** Thousands of files can fail for the same reason. */
const mostFailures = 100

/** Lists the files of a folder that couldn't be copied, with the reasons. */
export const Failures = ({ row }: { row: Row }) => (
  <ul className="failures">
    {[...row.failures].slice(0, mostFailures).map(([id, { name, reason }]) => (
      <li key={id}>
        {plainName(name)} <span className="failed">{plain(reason, 1000)}</span>
      </li>
    ))}
    {row.failures.size > mostFailures && <li>and {row.failures.size - mostFailures} more</li>}
  </ul>
)
