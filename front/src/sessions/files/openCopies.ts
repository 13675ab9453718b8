import { useEffect } from "react"
import { create } from "zustand"

import { type WatchedCopy, call, on } from "../../backend"
import { nameOf, plainName } from "../../ui/paths"
import { ask } from "../../ui/questions"
import { isSkipped } from "./transferTally"

/** By file session id. */
const useCopies = create<Record<string, readonly WatchedCopy[] | undefined>>(() => ({}))
const none: readonly WatchedCopy[] = []

export const loadCopies = async (sessionId: string) =>
  useCopies.setState({ [sessionId]: await call("sftp_list_file_watchers", { sessionId }) })

/** Returns the files of a session that are open in other programs. */
export function useOpenCopies(sessionId: string) {
  useEffect(() => {
    const load = () => loadCopies(sessionId).catch(() => {})
    load()
    return on("sftp://file-watcher-stopped", load)
  }, [sessionId])
  return useCopies((copies) => copies[sessionId]) ?? none
}

/** Returns whether the last change of a copy hasn't reached the host yet. */
async function hasChanges({ sessionId, localPath }: WatchedCopy) {
  const jobs = await call("sftp_list_jobs", { sessionId })
  const last = jobs.findLast((job) => job.direction === "upload" && job.localPath === localPath)
  return !!last && (last.status !== "completed" || isSkipped(last))
}

/** Stops uploading the changes to a file. The copy on this computer is deleted, unless it has changes that aren't on
 *  the host: then the back end keeps it and reports where it is. */
export async function stopCopy(copy: WatchedCopy) {
  const { watchId, sessionId, remotePath } = copy
  const doubt = {
    title: `Stop uploading changes to ${plainName(nameOf(remotePath))}?`,
    text: "Your last changes aren’t on the host. The edited copy will stay on this computer.",
    yes: "Stop",
  }
  if ((await hasChanges(copy)) && !(await ask(doubt))) return
  await call("sftp_stop_file_watcher", { watchId })
  await loadCopies(sessionId)
}
