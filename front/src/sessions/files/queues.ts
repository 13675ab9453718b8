import { create } from "zustand"

import { panesHere, useWorkspace } from "../../workspace/workspace"
import { conflictIn } from "./transfers"

/** The panes whose transfers are open, with the line that is chosen there. */
export const useQueues = create<Record<string, { chosen: string | undefined } | undefined>>(() => ({}))

const sessionOf = (pane: string) => {
  const { sftpSessionId, metadata } = useWorkspace.getState().tabs[pane]!
  return metadata.fileSessionId ?? sftpSessionId ?? ""
}

/** The panes of this window with a transfer that waits for an answer. */
export const panesWithConflicts = () =>
  panesHere(useWorkspace.getState())
    .filter(({ type, id }) => type === "sftp" && conflictIn(sessionOf(id)))
    .map(({ id }) => id)

export const conflictsOf = (pane: string) => `${pane}-conflicts`

/** Opens the transfers of a pane that is shown at the first one that waits for an answer, and gives that the
 *  keyboard. */
export function showConflict(pane: string) {
  useQueues.setState({ [pane]: { chosen: conflictIn(sessionOf(pane)) } })
  // One that was open already doesn't take it.
  document.querySelector<HTMLElement>(`[data-place="${conflictsOf(pane)}"] .main`)?.focus()
}
