import { type KeyboardEvent, useEffect, useRef } from "react"

import { type ForwardSpec, call } from "../../backend"
import { type Action, useActions } from "../../ui/actions"
import { ownsKeyboard } from "../../ui/keyboard"
import { State } from "../../ui/State"
import { plain } from "../../ui/text"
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

/** What can be done at once with a line. Enter ends nothing. */
const actsOf = (line: Line): Action[] => (line.kind === "host" ? hostActs(line) : forwardActs(line))

function hostActs({ hostId, state, runs, forwards }: HostLine): Action[] {
  const connect = (label: string, forwards: readonly ForwardSpec[]): Action => ({
    label,
    keys: "Enter",
    act: () => startForwards(hostId, [...forwards]),
  })
  const stop = { label: "Stop", act: () => stopHost(hostId) }
  if (state === "lost") return [connect("Connect again", []), stop]
  return [runs ? stop : connect("Start", forwards)]
}

function forwardActs({ hostId, spec, runs }: ForwardLine): Action[] {
  if (!runs) return [{ label: "Start", keys: "Enter", act: () => startForwards(hostId, [spec]) }]
  const text = addressHere(spec)
  const url = `${String(spec.targetPort).endsWith("443") ? "https" : "http"}://${text}`
  return [
    { label: "Copy", keys: "Enter", act: () => call("clipboard-manager.write_text", { text }) },
    { label: "Open in browser", act: () => call("opener.open_url", { url }) },
    { label: "Stop", act: () => stopForward(hostId, spec.id) },
  ]
}

const steps: Record<string, (index: number, last: number) => number> = {
  ArrowDown: (index, last) => Math.min(index + 1, last),
  ArrowUp: (index) => Math.max(index - 1, 0),
  Home: () => 0,
  End: (_, last) => last,
}

export function ForwardList({ lines, chosen, choose, edit, add }: ForwardListProps) {
  const rows = useRef<HTMLDivElement>(null)
  const { run, error } = useAction()
  useEffect(
    () => rows.current?.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest" }),
    [chosen?.key],
  )

  const forward = chosen?.kind === "forward" && chosen
  const actions = useActions(() => [
    chosen ? actsOf(chosen) : [],
    [
      forward && forward.kept && { label: "Edit", keys: "F2", act: () => edit(forward) },
      { label: "New forward", act: add },
      forward &&
        forward.kept && {
          label: "Delete",
          keys: "Delete",
          act: () => removeForward(forward.hostId, forward.spec),
        },
    ],
  ])
  const hear = (event: KeyboardEvent) => {
    const step = steps[event.key]
    if (!step || !chosen || event.ctrlKey || event.altKey) return
    event.preventDefault()
    choose(lines[step(lines.indexOf(chosen), lines.length - 1)]!)
  }

  return (
    <div className="forwards">
      <header className="head">
        <h2>Forwards</h2>
        <span className="quiet">What hosts serve, reachable on this computer</span>
        <button className="main" onClick={add}>
          New forward
        </button>
      </header>
      {error && <p role="alert">{error}</p>}
      <div ref={actions} className="list" tabIndex={0} {...ownsKeyboard} onKeyDown={hear}>
        <div className="rows" role="listbox" aria-label="Forwards" ref={rows}>
          {lines.map((line) => (
            <Row
              key={line.key}
              line={line}
              chosen={line === chosen}
              choose={() => choose(line)}
              open={() => line.kind === "forward" && line.kept && edit(line)}
              run={run}
            />
          ))}
        </div>
        {!lines.length && <p className="empty">No forwards yet.</p>}
      </div>
    </div>
  )
}

interface RowProps {
  line: Line
  chosen: boolean
  choose: () => void
  open: () => void
  run: (act: () => unknown) => void
}

/** All that can be done with it shows when it's chosen, and for a host always the first of it. */
function Row({ line, chosen, choose, open, run }: RowProps) {
  const isLost = line.kind === "host" && line.state === "lost"
  return (
    <div
      className={`row ${line.kind} ${isLost ? "is-lost" : ""}`}
      role="option"
      aria-selected={chosen}
      onMouseDown={choose}
      onDoubleClick={open}
    >
      {line.kind === "host" ? <HostCells {...line} /> : <ForwardCells {...line} />}
      {(line.kind === "host" || chosen) && (
        <div className="buttons" onDoubleClick={(event) => event.stopPropagation()}>
          {actsOf(line)
            .slice(0, chosen ? undefined : 1)
            .map(({ label, act }) => (
              <button
                key={label}
                tabIndex={-1}
                className={chosen || isLost ? "" : "plain"}
                onClick={() => run(act)}
              >
                {label}
              </button>
            ))}
        </div>
      )}
    </div>
  )
}

const HostCells = ({ name, state, word, note }: HostLine) => (
  <>
    <State is={state} />
    <b>{plain(name)}</b>
    <span className={`word ${state}`}>{word}</span>
    <span className="note" title={note}>
      {note}
    </span>
  </>
)

function ForwardCells({ spec, hostName, stopped, sticks, error }: ForwardLine) {
  const target = [targetOf(spec, hostName), stopped && "stopped", sticks && "until its terminal ends"]
  const why = plain(error ?? "", 1000)
  return (
    <>
      <span>{plain(spec.name ?? "") || `Port ${spec.targetPort}`}</span>
      <code>{addressHere(spec)}</code>
      <span className={why && "failed"} title={why}>
        {why || target.filter(Boolean).join(", ")}
      </span>
      {stopped && <State is={why ? "failed" : "stopped"} />}
    </>
  )
}
