import type { SessionState, SessionTab } from "../../backend"
import { paneInUse } from "../../workspace/paneInUse"
import {
  isOffline,
  panesHere,
  panesOf,
  storeByPane,
  tabNow,
  tabOf,
  windowIn,
} from "../../workspace/workspace"
import { screens } from "./screen"

/** The terminals that are left out while their tab types into all panes, and until when. */
export const useLeftOut = storeByPane<string | undefined>()

/** The terminals that missed something because they weren't connected. What follows may rely on it. */
const behind = new Set<string>()

/** Returns the terminals of a pane's tab if the tab types into all panes, or else only the pane itself. In a pane whose
 *  session has ended, Enter reconnects, and must not run what is typed in the others. */
function groupOf(pane: string): string[] {
  const tab = tabNow(tabOf(pane))
  return tab?.panes?.broadcast && !isOffline(tabNow(pane)?.status)
    ? panesOf(tab).filter((id) => tabNow(id)?.type === "ssh")
    : [pane]
}

const isConnected = (pane: string) => tabNow(pane)?.status === "connected"
const lineOf = (pane: string) => screens.get(pane)?.line
const holdsHalf = (pane: string) => !!lineOf(pane)?.isHalf()

/** Whether what is typed next belongs to the same line in two terminals. If one of them holds half a line that the other
 *  doesn't have, its shell would run both as one. */
const shareLine = (pane: string, other: string) =>
  lineOf(pane)?.last === lineOf(other)?.last || (!holdsHalf(pane) && !holdsHalf(other))

/** Returns the panes that receive what is typed into one: itself, and the connected ones of its group. While it connects,
 *  there are none: a password that is typed in advance is only for its host. */
export const receiversOf = (pane: string) =>
  groupOf(pane).filter(
    (id) => id === pane || (isConnected(pane) && isConnected(id) && !behind.has(id) && shareLine(pane, id)),
  )

/** Gives what is typed or pasted into a pane to all that receive it. */
export function giveToAll(pane: string, give: (receiver: string) => unknown) {
  const receivers = receiversOf(pane)
  for (const id of groupOf(pane)) if (id !== pane && !(isConnected(pane) && isConnected(id))) behind.add(id)
  const last = {}
  for (const id of receivers) {
    give(id)
    const line = lineOf(id)
    if (line) line.last = last
  }
  const tab = tabNow(tabOf(pane))
  if (tab?.panes?.broadcast) showLeftOut(tab)
}

function showLeftOut(tab: SessionTab) {
  const used = paneInUse(tab)
  const receivers = receiversOf(used)
  const waitsFor = (id: string) =>
    holdsHalf(used) && !holdsHalf(id) && !behind.has(id) ? "the current line ends" : "you click here"
  for (const id of panesOf(tab)) {
    const until = receivers.includes(id) ? undefined : waitsFor(id)
    if (useLeftOut.getState()[id] !== until) useLeftOut.setState({ [id]: until })
  }
}

/** Leaves out terminals whose sessions have ended. They are included again once they are connected and the user has
 *  been in them, or has ended the typing into all panes. */
export function updateLeftOut(state: SessionState) {
  for (const { id, type, status, sshSessionId } of panesHere(state)) {
    if (type !== "ssh" || !sshSessionId) continue
    const tab = tabNow(tabOf(id))!
    if (isOffline(status)) behind.add(id)
    else if (status === "connected" && (!tab.panes?.broadcast || paneInUse(tab) === id)) behind.delete(id)
  }
  for (const id of windowIn(state).tabIds) {
    const tab = state.tabs[id]
    if (tab?.panes?.broadcast) showLeftOut(tab)
  }
}
