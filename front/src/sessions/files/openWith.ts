import { createElement } from "react"

import {
  type FileEntry,
  type SessionTab,
  type WatchedCopy,
  call,
  kindOf,
  on,
  thisWindow,
} from "../../backend"
import { withoutContext } from "../../ui/text"
import { closeQuestion, openQuestion } from "../../ui/questions"
import { failedToConnect } from "../../workspace/paneState"
import { tabNow, useWorkspace } from "../../workspace/workspace"
import { disconnectedPanes } from "../connecting/paneConnections"
import { ChooseProgram, KeptCopy, programName } from "./ChooseProgram"
import { loadCopies } from "./openCopies"

/** Asks for a program of this computer and hands a host's file to it. What the program saves goes back to the host.
 *  `why` says why the file can't be edited in vostel. */
export async function openWith(sessionId: string, entry: FileEntry, why?: string) {
  const id = `open-with-${entry.path}`
  const cancel = () => {
    closeQuestion(id)
    call("sftp.stop_opening", { sessionId, remotePath: entry.path })
  }
  const open = async (programPath: string) => {
    await call("sftp_open_with_external", { sessionId, remotePath: entry.path, programPath }).catch(
      (reason) => {
        const before = kindOf(reason) === "notStarted" ? `Couldn’t start ${programName(programPath)}: ` : ""
        throw before + withoutContext(reason)
      },
    )
    closeQuestion(id)
    await loadCopies(sessionId)
  }
  openQuestion({
    id,
    place: "page",
    show: () => createElement(ChooseProgram, { sessionId, entry, why, open, close: cancel }),
  })
}

/** Reconnects to a host whose connection was lost before the changes to a file were uploaded. Tries only once: each save
 *  could ask for the password again, and hosts shut out those who often fail to sign in. */
function reconnect({ sessionId, state }: WatchedCopy) {
  if (state !== "away") return
  const isIts = (tab: SessionTab) =>
    !failedToConnect(tab) && [tab.sftpSessionId, tab.metadata.fileSessionId].includes(sessionId)
  const lost = disconnectedPanes(useWorkspace.getState())
  lost.find(({ pane }) => isIts(tabNow(pane)!))?.connect()
}

/** Uploads hosts' files whenever programs on this computer save them. Only the main window does so, but each window
 *  reconnects its own panes. */
export function followCopies() {
  const stopReconnecting = on("sftp://file-watcher-updated", reconnect)
  if (!thisWindow.isMain) return stopReconnecting
  const stops = [
    stopReconnecting,
    on("sftp://file-watcher-changed", ({ sessionId, localPath, remotePath }) => {
      // Fails if the session has ended. The back end then reports what happens to the copy.
      call("sftp_enqueue_upload", { sessionId, localPath, remotePath }).catch(() => {})
    }),
    on("sftp://file-watcher-kept", ({ watchId, remotePath, localPath, hasChanges }) => {
      const id = `kept-${localPath}`
      const close = () => {
        closeQuestion(id)
        call("sftp_stop_file_watcher", { watchId })
      }
      openQuestion({
        id,
        place: "corner",
        show: () => createElement(KeptCopy, { remotePath, localPath, hasChanges, close }),
      })
    }),
  ]
  return () => stops.forEach((stop) => stop())
}
