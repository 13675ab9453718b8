import { type SessionTab, call } from "../../backend"
import { closeQuestionsOf } from "../../ui/questions"
import { watch } from "../../ui/stores"
import { hostUsed } from "../../vault/hosts/changeHost"
import { changeTab, openTab, panesHere, tabNow, update, useWorkspace } from "../../workspace/workspace"
import { beginOnce, followConnections } from "../connecting/paneConnections"
import { connectAsOf, overridesFor } from "../connecting/connectAs"
import { hearDrops } from "./dragging"
import { filesOf } from "./filesOf"
import { deleteOldLists, listsOf, showArrival } from "./lists"
import { onArrived } from "./transfers"

/** The ids of the terminal sessions from which panes were opened. */
const openers = new Map<string, string>()

/** Opens a tab with a host's files. From a terminal, it starts in the shell's current folder. */
export function openFiles(hostId: string, terminal?: SessionTab) {
  const id = crypto.randomUUID()
  if (terminal?.sshSessionId) openers.set(id, terminal.sshSessionId)
  const { metadata, ...tab } = filesOf(hostId, terminal && connectAsOf(terminal))
  const currentDirectory = terminal?.metadata.currentDirectory ?? null
  return openTab({ ...tab, id, metadata: { ...metadata, currentDirectory } })
}

/** Connects the list of a host's files, also again. */
export async function connectFiles(pane: string) {
  const { remote } = listsOf(pane)
  remote.awaitFiles()
  await connectSession(pane).catch((reason) => {
    remote.endWaiting(false)
    throw reason
  })
}

/** Connects the file session of a list or an editor. One that was lost keeps its id, so all panes that use it go on, and
 *  its transfers too. Returns whether that worked; if not, the tab shows why. */
export async function connectSession(pane: string): Promise<boolean> {
  const { type, hostId, sftpSessionId, metadata } = tabNow(pane)!
  const sessionId = sftpSessionId ?? metadata.fileSessionId ?? crypto.randomUUID()
  const begun = await beginOnce(pane, async () => {
    await changeTab(pane, {
      ...(type === "sftp" && { sftpSessionId: sessionId }),
      status: "connecting",
      metadata: { errorMessage: null, errorKind: null },
    })
    await update()
  })
  if (!begun) return false
  const terminalSessionId = openers.get(pane)
  const input = {
    hostEntryId: hostId!,
    connectionId: sessionId,
    sessionId,
    ...overridesFor(hostId!, connectAsOf({ metadata })),
    ...(terminalSessionId && { terminalSessionId }),
  }
  const isOpen = await call("sftp_open_session", { input }).then(
    () => true,
    () => false,
  )
  await update()
  if (isOpen && !tabNow(pane)) await releaseFiles(sessionId)
  if (isOpen) hostUsed(hostId!)
  return isOpen
}

/** Closes a file session, unless a file list or an editor still uses it. */
export async function releaseFiles(sessionId: string) {
  const { tabs } = await call("session_get_state")
  const isUsed = Object.values(tabs).some(
    ({ sftpSessionId, metadata }) => sftpSessionId === sessionId || metadata.fileSessionId === sessionId,
  )
  // It may have ended already.
  if (!isUsed) await call("sftp_close_session", { sessionId }).catch(() => {})
}

/** Manages the file sessions of this window until the returned function is called. */
export function followFiles() {
  const stops = [
    watch(useWorkspace, (state) => deleteOldLists(panesHere(state).filter(({ type }) => type === "sftp"))),
    followConnections({
      sessionOf: ({ type, sftpSessionId }) => (type === "sftp" ? sftpSessionId : null),
      connect: connectFiles,
      returns: (pane) => {
        listsOf(pane).remote.awaitFiles()
        closeQuestionsOf(`${pane}-remote`) // they may be about another server's files
      },
      failed: () => {}, // the pane shows the reason
    }),
    onArrived(showArrival),
    hearDrops(),
  ]
  return () => {
    stops.forEach((stop) => stop())
    deleteOldLists([])
  }
}
