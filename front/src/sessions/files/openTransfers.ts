import { panesHere, storeByPane, useWorkspace } from "../../workspace/workspace"
import { conflictIn } from "./transfers"

/** The panes whose transfers are open, with the id of the selected line. */
export const useOpenTransfers = storeByPane<{ chosen: string | undefined } | undefined>()

const sessionOf = (pane: string) => useWorkspace.getState().tabs[pane]!.sftpSessionId ?? ""

/** Returns the panes of this window that have a conflict. */
export const panesWithConflicts = () =>
  panesHere(useWorkspace.getState())
    .filter(({ type, id }) => type === "sftp" && conflictIn(sessionOf(id)))
    .map(({ id }) => id)

export const conflictsOf = (pane: string) => `${pane}-conflicts`

/** Opens the transfers of a visible pane at the first conflict, and focuses that. */
export function showConflict(pane: string) {
  useOpenTransfers.setState({ [pane]: { chosen: conflictIn(sessionOf(pane)) } })
  // A conflict only takes the focus when it opens, and this one may have been open.
  document.querySelector<HTMLElement>(`[data-place="${conflictsOf(pane)}"] .main`)?.focus()
}
