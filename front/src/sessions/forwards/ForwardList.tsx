import { type ForwardSpec, call } from "../../backend"
import type { Action, Actions } from "../../ui/actions"
import { List, RowButton } from "../../ui/List"
import { State } from "../../ui/State"
import { plain } from "../../ui/text"
import { titleIfCut } from "../../ui/titleIfCut"
import { useAction } from "../../ui/useAction"
import { type ForwardLine, type HostLine, type Line, addressHere, targetOf } from "./lines"
import { removeForward } from "./remove"
import { startForwards, stopForward, stopHost } from "./store"
import "./Forwards.css"

interface ForwardListProps {
  lines: readonly Line[]
  chosen: Line | undefined
  choose: (line: Line) => void
  edit: (line: ForwardLine) => void
  add: () => void
}

/** Returns the actions of a line. None that stops something has Enter as its key. */
const actsOf = (line: Line): Action[] => (line.kind === "host" ? hostActs(line) : forwardActs(line))

function hostActs({ hostId, state, runs, forwards }: HostLine): Action[] {
  const connect = (label: string, forwards: readonly ForwardSpec[]): Action => ({
    label,
    keys: "Enter",
    act: () => startForwards(hostId, [...forwards]),
  })
  const stop = { label: "Stop", act: () => stopHost(hostId) }
  if (state === "lost") return [connect("Reconnect", []), stop]
  return [runs ? stop : connect("Start", forwards)]
}

function forwardActs({ hostId, spec, runs }: ForwardLine): Action[] {
  if (!runs) return [{ label: "Start", keys: "Enter", act: () => startForwards(hostId, [spec]) }]
  const text = addressHere(spec)
  const url = `${String(spec.targetPort).endsWith("443") ? "https" : "http"}://${text}`
  return [
    { label: "Copy address", keys: "Enter", act: () => call("clipboard-manager.write_text", { text }) },
    { label: "Open in browser", act: () => call("opener.open_url", { url }) },
    { label: "Stop", act: () => stopForward(hostId, spec.id) },
  ]
}

const rowHeight = 28
/** The space between a host and the forwards above it. */
const gap = 10

const noteHeight = 18
/** A short note is shown beside the host's name. A long one goes below it, on as many lines as it needs. */
const noteLines = (line: Line) =>
  line.kind === "host" && line.note.length > 50 ? Math.min(Math.ceil(line.note.length / 75), 5) : 0

const heightOf = (line: Line) => rowHeight + noteLines(line) * noteHeight

const classOf = (line: Line) =>
  [
    line.kind,
    line.kind === "host" && line.state === "lost" && "is-lost",
    noteLines(line) > 0 && "is-explained",
  ]
    .filter(Boolean)
    .join(" ")

export function ForwardList({ lines, chosen, choose, edit, add }: ForwardListProps) {
  const { run, error } = useAction()
  const actions = (line: Line | undefined): Actions[] => {
    const forward = line?.kind === "forward" && line.kept && line
    return [
      line ? actsOf(line) : [],
      [
        forward && { label: "Edit", keys: "F2", act: () => edit(forward) },
        { label: "New port forward", act: add },
        forward && {
          label: "Delete",
          keys: "Delete",
          act: () => removeForward(forward.hostId, forward.spec),
        },
      ],
    ]
  }
  return (
    <div className="forwards">
      <header className="head">
        <h2>Port forwards</h2>
        <span className="about">Reach services on your hosts through local ports</span>
        <button className="main" onClick={add}>
          New port forward
        </button>
      </header>
      {error && <p role="alert">{error}</p>}
      <List
        id="forwards"
        label="Port forwards"
        rows={lines}
        keyOf={({ key }) => key}
        chosen={chosen?.key ?? null}
        choose={choose}
        actions={actions}
        open={(line) => line.kind === "forward" && line.kept && edit(line)}
        rowHeight={(line) => heightOf(line) + (line.kind === "host" && line !== lines[0] ? gap : 0)}
        rowClass={classOf}
        foot={!lines.length && <p className="empty">No port forwards yet.</p>}
      >
        {(line) => (
          <>
            {line.kind === "host" ? <HostCells {...line} /> : <ForwardCells {...line} />}
            <Acts line={line} chosen={line === chosen} run={run} />
          </>
        )}
      </List>
    </div>
  )
}

interface ActsProps {
  line: Line
  chosen: boolean
  run: (act: () => unknown) => void
}

/** Buttons for a line's actions: all of them if it's selected, only the first for any other host. */
function Acts({ line, chosen, run }: ActsProps) {
  if (line.kind === "forward" && !chosen) return null
  const isLost = line.kind === "host" && line.state === "lost"
  const acts = actsOf(line)
  return (
    <div className="buttons" onDoubleClick={(event) => event.stopPropagation()}>
      {(chosen ? acts.toReversed() : acts.slice(0, 1)).map(({ label, act }) => (
        <RowButton
          key={label}
          className={chosen || isLost ? "" : "plain"}
          // Ignore the second click of a double click: it was meant for the row, or for the button that was here
          // before.
          onClick={({ detail }) => detail > 1 || run(act)}
        >
          {label}
        </RowButton>
      ))}
    </div>
  )
}

const HostCells = ({ name, state, word, note }: HostLine) => (
  <>
    <State is={state} />
    <b>{plain(name)}</b>
    <span className={`word ${state}`}>{word}</span>
    <span className="note">{note}</span>
  </>
)

function ForwardCells({ spec, hostName, stopped, sticks, error }: ForwardLine) {
  const target = [targetOf(spec, hostName), stopped && "stopped", sticks && "until its terminal closes"]
  const why = plain(error ?? "", 1000)
  return (
    <>
      <span onMouseEnter={titleIfCut}>{plain(spec.name ?? "") || `Port ${spec.targetPort}`}</span>
      <code>{addressHere(spec)}</code>
      <span className={why && "failed"} title={why}>
        {why || target.filter(Boolean).join(", ")}
      </span>
      {stopped && <State is={why ? "failed" : "stopped"} />}
    </>
  )
}
