import { createElement } from "react"

import { type FileEntry, type TransferJob, call, kindOf, on, thisWindow } from "../../backend"
import { withoutContext } from "../../ui/text"
import { closeQuestion, openQuestion } from "../../ui/questions"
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

/** An edited copy that is being uploaded. */
interface Return {
  jobId: string
  /** Set if the file was saved again since. */
  next?: Saved
}
interface Saved {
  watchId: string
  sessionId: string
  localPath: string
  realPath: string
  hostChanged: boolean
}

/** By the ids of the copies' file watchers. */
const returns = new Map<string, Return>()

/** Uploads an edited copy, one save after another. If the file on the host has changed too, the upload waits as a
 *  conflict, like any other. */
async function sendBack(saved: Saved) {
  const { watchId, sessionId, localPath, realPath, hostChanged } = saved
  const under = returns.get(watchId)
  if (under) return void (under.next = saved)
  const way: Return = { jobId: "" }
  returns.set(watchId, way)
  const conflictPolicy = hostChanged ? "ask" : "overwrite"
  try {
    way.jobId = await call("sftp_enqueue_upload", {
      sessionId,
      localPath,
      remotePath: realPath,
      conflictPolicy,
    })
  } catch {
    returns.delete(watchId) // the session has ended; the back end then reports what happens to the copy
  }
}

function hearEnds(jobs: TransferJob[]) {
  for (const { jobId, status } of jobs)
    for (const [watchId, way] of returns) {
      if (way.jobId !== jobId || !["completed", "failed", "cancelled"].includes(status)) continue
      returns.delete(watchId)
      if (way.next) sendBack(way.next)
    }
}

/** Uploads hosts' files whenever programs on this computer save them. Only the main window does so. */
export function followCopies() {
  if (!thisWindow.isMain) return () => {}
  const stops = [
    on("sftp://file-watcher-changed", sendBack),
    on("sftp-jobs-changed", hearEnds),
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
