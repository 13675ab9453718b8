import { create } from "zustand"

import {
  type ConflictPolicy,
  type SessionState,
  type SessionTab,
  type TransferJob,
  call,
  on,
  thisWindow,
} from "../../backend"
import type { StateName } from "../../ui/State"
import { watch } from "../../ui/stores"
import { counted } from "../../ui/text"
import { useWorkspace, windowNow } from "../../workspace/workspace"
import { followCopies } from "./openWith"
import { type Row, Tally } from "./transferTally"

/** In milliseconds: the shortest time between two updates of the page, and the longest while something is copied. */
const transferRedrawInterval = 250
const longestTransferRedrawInterval = 1000

/** By file session id. Tallies change in place, and the count triggers redraws. */
const tallies = new Map<string, Tally>()
const useChanges = create<{ count: number }>(() => ({ count: 0 }))
let drawing: ReturnType<typeof setTimeout> | undefined
let silence: ReturnType<typeof setTimeout> | undefined

/** Redraws the transfers soon. */
export function redrawTransfers() {
  drawing ??= setTimeout(() => {
    drawing = undefined
    let isRunning = false
    for (const { rows } of tallies.values())
      for (const { load, group } of rows.values())
        for (const { pace, copied, bytes, state } of new Set([load, group]))
          if (state === "running") {
            isRunning = true
            pace.update(copied, bytes)
          } else pace.rest()
    useChanges.setState(({ count }) => ({ count: count + 1 }))
    // A silent host sends no news, but its speed changes.
    clearTimeout(silence)
    if (isRunning) silence = setTimeout(redrawTransfers, longestTransferRedrawInterval)
  }, transferRedrawInterval)
}

/** Returns the transfers of a file session, and redraws when they change. */
export function useTally(sessionId: string): Tally {
  useChanges()
  return tallyOf(sessionId)
}

/** Returns the transfers of a session. The first call loads them from the back end, as they may be older than this
 *  page. */
export function tallyOf(sessionId: string): Tally {
  const known = tallies.get(sessionId)
  if (known) return known
  const tally = new Tally()
  tallies.set(sessionId, tally)
  loadJobs(sessionId, tally).catch(() => {})
  return tally
}

async function loadJobs(sessionId: string, tally: Tally) {
  await loadFolders(sessionId, tally)
  const jobs = await call("sftp_list_jobs", { sessionId })
  jobs.forEach((job) => tally.update(job))
  redrawTransfers()
}

/** Returns the id of the first job in a session that has a conflict. */
export const conflictIn = (sessionId: string) => tallies.get(sessionId)?.asking.keys().next().value

async function loadFolders(sessionId: string, tally: Tally, now?: number) {
  const folders = await call("sftp_list_transfer_batches", { sessionId })
  folders.forEach((folder) => tally.addFolder(folder, now))
  return folders
}

/** A file that has been copied, or a folder that has been created for its files. */
export type Arrival = Pick<TransferJob, "direction" | "sessionId" | "localPath" | "remotePath">

const arrivalListeners = new Set<(arrival: Arrival) => void>()

/** Calls the listener for each file and folder that arrives, until the returned function is called. */
export function onArrived(listener: (arrival: Arrival) => void) {
  arrivalListeners.add(listener)
  return () => void arrivalListeners.delete(listener)
}

export const tellArrived = (arrival: Arrival) => arrivalListeners.forEach((listener) => listener(arrival))

/** Whether this window is kept for a tab that will be dragged out. Until then it has no use for transfers. */
const isSpare = () => thisWindow.spare && !windowNow().tabIds.length

async function update(jobs: TransferJob[]) {
  if (isSpare()) return
  const strange = new Set<string>()
  for (const { sessionId, parentBatchId } of jobs)
    if (parentBatchId && !tallyOf(sessionId).rows.has(parentBatchId)) strange.add(sessionId)
  const begun = Date.now()
  await Promise.allSettled([...strange].map((sessionId) => loadFolders(sessionId, tallyOf(sessionId), begun)))
  for (const job of jobs) if (tallyOf(job.sessionId).update(job, Date.now())) tellArrived(job)
  redrawTransfers()
}

/** Keeps the transfers up to date until the returned function is called. */
export function followTransfers() {
  // Handles events in their order, as some have to wait until their folder has been loaded.
  let updated = Promise.resolve()
  const updateTallies = ({ tabs }: SessionState) => {
    if (isSpare()) return
    const used = Object.values(tabs).flatMap(({ sftpSessionId, metadata }) => [
      sftpSessionId,
      metadata.fileSessionId,
    ])
    for (const id of tallies.keys()) if (!used.includes(id)) tallies.delete(id)
    for (const id of used) if (id) tallyOf(id)
  }
  const stops = [
    watch(useWorkspace, updateTallies),
    on("sftp-jobs-changed", (jobs) => void (updated = updated.then(() => update(jobs)))),
    followCopies(),
  ]
  return () => {
    stops.forEach((stop) => stop())
    clearTimeout(silence)
    tallies.clear()
  }
}

export const pause = ({ id }: Row) => call("sftp_pause_job", { jobId: id })
export const goOn = ({ id }: Row) => call("sftp_resume_job", { jobId: id })
export const stop = ({ id }: Row) => call("sftp_cancel_job", { jobId: id })

export async function tryAgain(sessionId: string, { id, again }: Row) {
  if (!again) return call("sftp_retry_job", { jobId: id })
  tallyOf(sessionId).rows.delete(id)
  await again()
}

export const answer = (jobId: string, policy: ConflictPolicy, wholeBatch: boolean) =>
  call("sftp_resolve_conflict", { jobId, policy, wholeBatch })

/** Removes completed transfers from the list. Failed ones can be retried, so they are only removed if there are no
 *  others. */
export async function clear(sessionId: string) {
  const tally = tallyOf(sessionId)
  const { done, failed } = tally.finished()
  // This command removes all that have ended, so failed ones must not be among them.
  if (!done.length || !failed.length) await call("sftp_clear_finished_jobs", { sessionId })
  tally.clear(done.length ? done : failed)
  redrawTransfers()
}

/** Returns the most important state of the panes' transfers as a word for their tab: conflicts, progress or
 *  failures. */
export function useTransferNews(panes: readonly SessionTab[]): { word: string; tone: StateName } | undefined {
  const ids = panes.flatMap(({ type, sftpSessionId }) => (type === "sftp" && sftpSessionId) || [])
  // As text, so that a tab is only redrawn when the word changes.
  const news = useChanges(() => newsOf(ids.flatMap((id) => tallies.get(id) ?? [])))
  if (!news) return undefined
  const [tone, word] = news.split(":") as [StateName, string]
  return { tone, word }
}

/** Returns the state name and the word, separated by a colon; "" if there is nothing to show. */
export function newsOf(all: readonly Tally[]): string {
  const conflicts = all.reduce((sum, { asking }) => sum + asking.size, 0)
  if (conflicts) return `asks:${counted(conflicts, "conflict")}`
  const rows = all.flatMap(({ rows }) => [...rows.values()])
  const running = new Set(rows.filter(({ load }) => load.state === "running").map(({ group }) => group))
  if (running.size) {
    const sum = (of: "copied" | "bytes") => [...running].reduce((sum, load) => sum + load[of], 0)
    return `running:${Math.floor((100 * sum("copied")) / (sum("bytes") || 1))}%`
  }
  const failed = rows.filter(({ load }) => load.state === "failed").length
  return failed ? `failed:${failed} failed` : ""
}
