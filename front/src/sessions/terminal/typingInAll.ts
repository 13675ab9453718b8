import type { SessionState } from "../../backend"
import { paneInUse } from "../../workspace/paneInUse"
import { isOffline, panesHere, panesOf, storeByPane, tabNow, tabOf } from "../../workspace/workspace"

/** The terminals that are left out while their tab types into all panes: their sessions have ended, they missed something
 *  while they connected, or they hold half a line that the new session of the pane in use doesn't have. What follows
 *  belongs to another line there, and the shell could run both as one. */
export const useLeftOut = storeByPane<boolean>()

const isLeftOut = (pane: string) => !!useLeftOut.getState()[pane]

function leaveOut(pane: string, leftOut = true) {
  if (isLeftOut(pane) !== leftOut) useLeftOut.setState({ [pane]: leftOut })
}

/** The terminals in which half a line has been typed. */
const begun = new Set<string>()

/** Returns the terminals of a pane's tab if the tab types into all panes, or else only the pane itself. In a pane whose
 *  session has ended, Enter reconnects, and must not run what is typed in the others. */
function groupOf(pane: string): string[] {
  const tab = tabNow(tabOf(pane))
  return tab?.panes?.broadcast && !isOffline(tabNow(pane)?.status)
    ? panesOf(tab).filter((id) => tabNow(id)?.type === "ssh")
    : [pane]
}

const isConnected = (pane: string) => tabNow(pane)?.status === "connected"

/** Returns the panes that receive what is typed into one: itself, and the connected ones of its group. While it connects,
 *  there are none: a password that is typed in advance is only for its host. */
export const receiversOf = (pane: string) =>
  groupOf(pane).filter((id) => id === pane || (isConnected(pane) && isConnected(id) && !isLeftOut(id)))

/** Gives what is typed or pasted into a pane to all that receive it. The others of its group have missed it. */
export function giveToAll(pane: string, text: string, give: (receiver: string) => unknown) {
  const receivers = receiversOf(pane)
  const endsLine = /[\r\x03\x15]$/.test(text)
  for (const id of receivers) endsLine ? begun.delete(id) : begun.add(id)
  for (const id of groupOf(pane)) if (!receivers.includes(id)) leaveOut(id)
  receivers.forEach(give)
}

/** Leaves out terminals whose sessions have ended. They are included again once they are connected and the user has
 *  been in them, or has ended the typing into all panes. */
export function updateLeftOut(state: SessionState) {
  for (const { id, type, status, sshSessionId } of panesHere(state)) {
    if (type !== "ssh" || !sshSessionId) continue
    const tab = tabNow(tabOf(id))!
    const isInUse = paneInUse(tab) === id
    if (isOffline(status)) leaveOut(id)
    else if (status === "connected" && (!tab.panes?.broadcast || isInUse)) leaveOut(id, false)
    else if (status === "connecting" && tab.panes?.broadcast && isInUse)
      for (const other of panesOf(tab)) if (other !== id && begun.has(other)) leaveOut(other)
  }
}
