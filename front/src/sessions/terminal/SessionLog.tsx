import { type SessionLog, type SessionTab, call, on } from "../../backend"
import { clock } from "../../ui/text"
import { changeTab, told, useWorkspace } from "../../workspace/workspace"

/** Keeps with its pane that a session isn't logged, or no longer, until the user has seen it. */
export async function noteLog({ sessionId, state, path, error }: SessionLog) {
  // Another window may show it by now.
  const tabs = Object.values(useWorkspace.getState().tabs)
  const pane = tabs.find(({ sshSessionId }) => sshSessionId === sessionId)
  if (state !== "failed" || !pane || pane.metadata.logFailure !== null) return
  const what = path ? `Logging stopped at ${clock(Date.now())}.` : "This session isn’t logged."
  await changeTab(pane.id, { metadata: { logFailure: `${what} ${error}` } })
}

/** Hears how the logs of this window's terminals do. */
export function followLogs() {
  // One may have failed while no page listened.
  told(({ version }) => version >= 0)
    .then(() => call("ssh_session_logs"))
    .then((logs) => logs.forEach(noteLog))
  return on("ssh-session-log", noteLog)
}

/** Says why a session isn't logged, over a corner of the terminal: it can't scroll away. */
export function LogFailure({ id, metadata }: SessionTab) {
  if (!metadata.logFailure) return null
  return (
    <div className="pane-note" role="status">
      <span title={metadata.logFailure}>{metadata.logFailure}</span>
      <button tabIndex={-1} onClick={() => changeTab(id, { metadata: { logFailure: "" } })}>
        Close
      </button>
    </div>
  )
}
