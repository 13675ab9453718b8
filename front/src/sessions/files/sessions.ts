import { type SessionState, type SessionTab, call, kindOf } from "../../backend"
import { closeQuestion, closeQuestionsOf } from "../../ui/questions"
import { until, watch } from "../../ui/stores"
import { hostUsed } from "../../vault/hosts/changeHost"
import { changeTab, isRoot, openTab, panesHere, tabNow, useWorkspace } from "../../workspace/workspace"
import { beginOnce, followConnections } from "../connecting/paneConnections"
import { connectAsOf, overridesFor } from "../connecting/connectAs"
import { offerAgain } from "./copying"
import { hearDrops } from "./dragging"
import { filesOf } from "./filesOf"
import { deleteOldLists, listsOf, showArrival } from "./lists"
import { keepTransfers, onArrived } from "./transfers"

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

/** Connects or reconnects a pane. The tab keeps the lost session's id until then, so that its transfers can continue in
 *  the new session. */
export async function connectFiles(pane: string) {
  const { sftpSessionId, hostId, metadata } = tabNow(pane)!
  const sessionId = crypto.randomUUID()
  const { remote } = listsOf(pane)
  remote.awaitFiles()
  const fileSessionId = metadata.remoteHome ? sftpSessionId : metadata.fileSessionId
  closeQuestion(pane)
  closeQuestionsOf(`${pane}-remote`) // they may be about another server's files
  const begun = await beginOnce(pane, async () => {
    await changeTab(pane, {
      sftpSessionId: sessionId,
      status: "connecting",
      metadata: { errorMessage: null, errorKind: null, remoteHome: null, fileSessionId },
    })
    await until(useWorkspace, ({ tabs }) => !tabs[pane] || tabs[pane].sftpSessionId === sessionId)
  }).catch((reason) => {
    remote.endWaiting(false)
    throw reason
  })
  if (!begun) return
  const terminalSessionId = openers.get(pane)
  try {
    await call("sftp_open_session", {
      input: {
        hostEntryId: hostId!,
        connectionId: sessionId,
        sessionId,
        ...overridesFor(hostId!, connectAsOf({ metadata })),
        ...(terminalSessionId && { terminalSessionId }),
      },
    })
    if (!tabNow(pane)) return await releaseFiles(sessionId)
    hostUsed(hostId!)
  } catch (reason) {
    if (tabNow(pane)?.sftpSessionId !== sessionId) return
    await changeTab(pane, {
      status: "error",
      metadata: { errorMessage: String(reason), errorKind: kindOf(reason) },
    })
  }
}

/** Replaces the lost session of a pane with its new one. */
async function enter({ id: pane, sftpSessionId, metadata: { fileSessionId: lost } }: SessionTab) {
  const sessionId = sftpSessionId!
  await keepTransfers(lost!, sessionId)
  await offerAgain(lost!, sessionId)
  await changeTab(pane, { metadata: { fileSessionId: null } })
  await replaceSession(lost!, { list: sessionId })
}

/** The sessions that replaced lost ones, by the ids of those. A list and its editors may reconnect at the same time. */
const replacements = new Map<string, { list?: string; editors?: string }>()

/** Moves the editors of a lost file session to the one that replaces it. They share that of their list, so that they
 *  are root when the list is. */
export async function replaceSession(lost: string, by: { list: string } | { editors: string }) {
  const { list, editors }: { list?: string; editors?: string } = { ...replacements.get(lost), ...by }
  replacements.set(lost, { ...(list && { list }), ...(editors && { editors }) })
  const sessionId = list ?? editors!
  const old = [lost, ...(editors ? [editors] : [])].filter((id) => id !== sessionId)
  const { tabs } = await call("session_get_state")
  const all = Object.values(tabs)
  const user = all.find((tab) => [tab.sftpSessionId, tab.metadata.fileSessionId].includes(sessionId))
  const server = user?.metadata.server
  for (const tab of all) {
    const { fileSessionId } = tab.metadata
    if (tab.type !== "file-editor" || !old.includes(fileSessionId ?? "")) continue
    if (fileSessionId !== lost && isRoot(tab)) continue // it has become root by itself meanwhile
    await changeTab(tab.id, {
      status: "connected",
      metadata: { ...(server && { server }), fileSessionId: sessionId },
    })
  }
  for (const id of old) await releaseFiles(id)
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
  const entered = new Set<string>()
  const update = (state: SessionState) => {
    const ours = panesHere(state).filter(({ type }) => type === "sftp")
    for (const tab of ours) {
      const { status, sftpSessionId, metadata } = tab
      if (status === "connected" && sftpSessionId && metadata.fileSessionId && !entered.has(sftpSessionId)) {
        entered.add(sftpSessionId)
        enter(tab).catch(() => entered.delete(sftpSessionId))
      }
    }
    deleteOldLists(ours)
  }
  const stops = [
    watch(useWorkspace, update),
    followConnections({
      sessionOf: ({ type, sftpSessionId }) => (type === "sftp" ? sftpSessionId : null),
      connect: connectFiles,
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
