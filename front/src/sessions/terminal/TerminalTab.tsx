import { useLayoutEffect, useRef } from "react"

import type { SessionEnd } from "../../backend"
import { closeTab } from "../../window/store"
import { Connecting } from "./Connecting"
import { type Tab, connect, screenOf } from "./sessions"
import "./Terminal.css"

export function TerminalTab({ tab }: { tab: Tab }) {
  const place = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => void screenOf(tab.id).show(place.current!), [tab.id])

  const { phase, log } = tab
  return (
    <main className="terminal">
      <div className="terminal-place" ref={place} />
      {phase.at === "connecting" && <Connecting tab={tab} phase={phase} />}
      {phase.at === "failed" && <Over id={tab.id} reason={phase.reason} failed />}
      {phase.at === "ended" && <Over id={tab.id} reason={whyEnded(phase.end)} failed={!!phase.end?.lost} />}
      {log?.state === "failed" && phase.at === "open" && (
        <footer className="terminal-bar">
          <p role="alert">{log.error}</p>
        </footer>
      )}
    </main>
  )
}

/** What is left of a session: why it's over, and how to go on. */
function Over({ id, reason, failed }: { id: string; reason: string; failed: boolean }) {
  return (
    <footer className="terminal-bar">
      <p role={failed ? "alert" : "status"}>{reason}</p>
      <button className="primary" autoFocus onClick={() => connect(id)}>
        Connect again
      </button>
      <button onClick={() => closeTab(id)}>Close</button>
    </footer>
  )
}

const losses = {
  timedOut: "The host stopped answering.",
  unreachable: "The host can't be reached any more.",
  reset: "The connection was reset.",
  ended: "The connection ended.",
  other: "The connection was lost.",
}

export function whyEnded(end: SessionEnd | null): string {
  if (end?.lost?.kind === "closedByHost") return `The host closed the connection: ${end.lost.message}`
  if (end?.lost) return losses[end.lost.kind]
  return end?.exitStatus ? `The session ended with status ${end.exitStatus}.` : "The session ended."
}
