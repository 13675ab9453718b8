import type { SessionTab } from "../../backend"
import { State } from "../../ui/State"
import { reasonOf } from "../../ui/text"
import { useHosts } from "../../vault/hosts/store"
import { openTab, useWorkspace } from "../../workspace/workspace"
import { filesOf } from "../files/filesOf"
import { connectAsOf } from "./connectAs"
import { waysOn } from "./otherWays"
import "./EndNotice.css"

/** What can have happened to a session that isn't there, by the state that is shown for it. */
export const endings = {
  failed: "Connection failed",
  lost: "Disconnected",
  stopped: "Session ended",
}
export type Ending = keyof typeof endings

interface EndNoticeProps {
  tab: SessionTab
  state: Ending
  /** What happened, with the time: "Disconnected at 14:02". */
  what: string
  why: string
  connecting: boolean
  /** Whether Enter reconnects. */
  inUse: boolean
  /** Whether the host opened no shell that can be used. It may still offer its files. */
  hasNoShell?: boolean | undefined
  /** The actions, if this is the latest notice of the pane. */
  close?: () => unknown
  connect?: () => unknown
}

const withStop = (text: string) => (/[^.!?…]$/.test(text) ? `${text}.` : text)

/** Shows in a pane that its session has ended, and offers ways to continue. */
export function EndNotice(props: EndNoticeProps) {
  const { tab, state, what, why, connecting, inUse, hasNoShell, close, connect } = props
  const reason = withStop(reasonOf(why))
  useWorkspace() // other panes may disconnect, too
  useHosts()
  const [again, ...others] = connect ? waysOn(tab, state === "failed", connect) : []
  if (hasNoShell)
    others.push({ label: "Browse files", act: () => openTab(filesOf(tab.hostId!, connectAsOf(tab))) })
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
      {again && (
        <div className="buttons">
          <button tabIndex={-1} onClick={close}>
            Close
          </button>
          {others.map(({ label, act }) => (
            <button key={label} tabIndex={-1} disabled={connecting} onClick={act}>
              {label}
            </button>
          ))}
          <button tabIndex={-1} className={inUse ? "main" : ""} disabled={connecting} onClick={again.act}>
            {again.label} {inUse && <small>Enter</small>}
          </button>
        </div>
      )}
    </div>
  )
}
