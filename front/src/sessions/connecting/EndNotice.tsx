import type { SessionTab } from "../../backend"
import { type StateName, State } from "../../ui/State"
import { reasonOf } from "../../ui/text"
import { useOtherWays } from "./connections"
import "./EndNotice.css"

interface EndNoticeProps {
  tab: SessionTab
  state: StateName
  /** As in "Lost at 14:02". */
  what: string
  why: string
  connecting: boolean
  /** Whether Enter connects. */
  inUse: boolean
  /** What can be done about it, if it's still the last word. */
  close?: () => unknown
  connect?: () => unknown
}

const withStop = (text: string) => (/[^.!?…]$/.test(text) ? `${text}.` : text)

/** Says in a pane that its session has ended, and how it can go on. */
export function EndNotice({ tab, state, what, why, connecting, inUse, close, connect }: EndNoticeProps) {
  const reason = withStop(reasonOf(why))
  const others = useOtherWays(tab, state === "failed")
  return (
    <div
      className={`notice ${state}`}
      role="status"
      tabIndex={-1}
      onMouseDown={(event) => event.stopPropagation()}
    >
      <State is={connecting ? "running" : state} />
      <b>{what}</b>
      <span className="why" title={reason}>
        {reason}
      </span>
      {connect && (
        <div className="buttons">
          <button tabIndex={-1} onClick={close}>
            Close
          </button>
          {others.map(({ label, act }) => (
            <button key={label} tabIndex={-1} disabled={connecting} onClick={act}>
              {label}
            </button>
          ))}
          <button tabIndex={-1} className={inUse ? "main" : ""} disabled={connecting} onClick={connect}>
            Reconnect {inUse && <small>Enter</small>}
          </button>
        </div>
      )}
    </div>
  )
}
