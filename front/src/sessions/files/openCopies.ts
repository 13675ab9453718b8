import { useEffect } from "react"
import { create } from "zustand"

import { type WatchedCopy, call, on } from "../../backend"
import { nameOf, plainName } from "../../ui/paths"
import { ask } from "../../ui/questions"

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
    const stops = [on("sftp://file-watcher-updated", load), on("sftp://file-watcher-stopped", load)]
    return () => stops.forEach((stop) => stop())
  }, [sessionId])
  return useCopies((copies) => copies[sessionId]) ?? none
}

/** Stops uploading the changes to a file. The copy on this computer is deleted, unless it has changes that aren't on
 *  the host: then the back end keeps it and reports where it is. */
export async function stopCopy({ watchId, sessionId, remotePath, state }: WatchedCopy) {
  const doubt = {
    title: `Stop uploading changes to ${plainName(nameOf(remotePath))}?`,
    text: "The host has another version. Changes that weren’t uploaded will stay on this computer.",
    yes: "Stop",
  }
  if (state !== "same" && !(await ask(doubt))) return
  await call("sftp_stop_file_watcher", { watchId })
  await loadCopies(sessionId)
}
