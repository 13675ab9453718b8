import { type SessionLog, type SessionTab, call, on } from "../../backend"
import { clock } from "../../ui/text"
import { until } from "../../ui/stores"
import { changeTab, useWorkspace } from "../../workspace/workspace"

/** Stores with a session's tab that it isn't being logged, or no longer. The notice stays until the user closes it, and
 *  the tab is marked until it's reconnected. */
export async function noteLog({ sessionId, state, path, error }: SessionLog) {
  // The session may be in another window by now.
  const tabs = Object.values(useWorkspace.getState().tabs)
  const pane = tabs.find(({ sshSessionId }) => sshSessionId === sessionId)
  if (state !== "failed" || !pane || pane.metadata.logFailure !== null) return
  const what = path ? `Logging stopped at ${clock(Date.now())}.` : "This session isn’t logged."
  await changeTab(pane.id, { metadata: { logFailure: `${what} ${error}` } })
}

/** Follows the session logs of this window's terminals until the returned function is called. */
export function followLogs() {
  // A log may have failed before this page listened.
  until(useWorkspace, ({ version }) => version >= 0)
    .then(() => call("ssh_session_logs"))
    .then((logs) => logs.forEach(noteLog))
  return on("ssh-session-log", noteLog)
}

/** Shows why a session isn't logged, above the terminal's lines. */
export function LogFailure({ id, metadata }: SessionTab) {
  if (!metadata.logFailure) return null
  return (
    <div className="log-failure" role="status">
      <span>{metadata.logFailure}</span>
      <button tabIndex={-1} onClick={() => changeTab(id, { metadata: { logFailure: "" } })}>
        Close
      </button>
    </div>
  )
}
