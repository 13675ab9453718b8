import { type StateName, State } from "../../ui/State"
import { plain } from "../../ui/text"
import "./EndNotice.css"

interface EndNoticeProps {
  state: StateName
  /** As in "Lost at 14:02". */
  what: string
  why: string
  connecting: boolean
  /** Whether Enter connects. */
  inUse: boolean
  close: () => unknown
  connect: () => unknown
}

/** Says in a pane that its session has ended, and how it can go on. */
export function EndNotice({ state, what, why, connecting, inUse, close, connect }: EndNoticeProps) {
  return (
    <div className={`notice ${state}`} role="status" onMouseDown={(event) => event.stopPropagation()}>
      <State is={connecting ? "running" : state} />
      <b>{what}</b>
      <span className="why" title={plain(why, 1000)}>
        {plain(why, 1000)}
      </span>
      <div className="buttons">
        <button tabIndex={-1} onClick={close}>
          Close
        </button>
        <button tabIndex={-1} className={inUse ? "main" : ""} disabled={connecting} onClick={connect}>
          Connect again {inUse && <small>Enter</small>}
        </button>
      </div>
    </div>
  )
}
