import { create } from "zustand"

import {
  type ConflictPolicy,
  type Direction,
  type FileEntry,
  type SessionState,
  type SessionTab,
  type TransferJob,
  call,
  on,
} from "../../backend"
import type { StateName } from "../../ui/State"
import { watch } from "../../ui/stores"
import { counted, plain } from "../../ui/text"
import { inFolder } from "../../ui/paths"
import { useWorkspace } from "../../workspace/workspace"
import { followCopies } from "./openWith"
import { type Row, Tally } from "./transferTally"

/** In milliseconds: pages are drawn anew so often, however much happens. */
const between = 250

/** By the file sessions' ids. They change in place: the count says when to look again. */
const tallies = new Map<string, Tally>()
const useChanges = create<{ count: number }>(() => ({ count: 0 }))
let drawing: ReturnType<typeof setTimeout> | undefined

function changed() {
  drawing ??= setTimeout(() => {
    drawing = undefined
    for (const { rows } of tallies.values())
      for (const { load, group } of rows.values())
        for (const { pace, copied, bytes, state } of new Set([load, group]))
          if (state === "running") pace.hear(copied, bytes)
          else pace.rest()
    useChanges.setState(({ count }) => ({ count: count + 1 }))
  }, between)
}

/** What is copied in a file session, as it is now. */
export function useTally(sessionId: string): Tally {
  useChanges()
  return tallyOf(sessionId)
}

/** What the page doesn't know yet it asks for: it may be new, and the transfers not. */
function tallyOf(sessionId: string): Tally {
  const known = tallies.get(sessionId)
  if (known) return known
  const tally = new Tally()
  tallies.set(sessionId, tally)
  loadJobs(sessionId, tally).catch(() => {})
  return tally
}

/** Returns the ids of all jobs and folders. */
async function loadJobs(sessionId: string, tally: Tally) {
  const folders = await loadFolders(sessionId, tally)
  const jobs = await call("sftp_list_jobs", { sessionId })
  jobs.forEach((job) => tally.hear(job))
  changed()
  return new Set([...folders.map(({ batchId }) => batchId), ...jobs.map(({ jobId }) => jobId)])
}

/** Goes on with the transfers of a lost session in the one that has taken its place. They keep their times and
 *  failures, which only the page knows. */
export async function keepTransfers(lost: string, sessionId: string) {
  const tally = tallies.get(lost)
  if (!tally) return
  tallies.set(sessionId, tally)
  // Those of another lost session on this host may have come along, or these have gone to that one's successor.
  tally.keep(await loadJobs(sessionId, tally))
}

/** The first job of a session that waits for an answer. */
export const conflictIn = (sessionId: string) => tallies.get(sessionId)?.asking.keys().next().value

async function loadFolders(sessionId: string, tally: Tally) {
  const folders = await call("sftp_list_transfer_batches", { sessionId })
  folders.forEach((folder) => tally.addFolder(folder))
  return folders
}

const hearers = new Set<(job: TransferJob) => void>()

/** Hears of each file that has arrived until the function that it gives is called. */
export function onArrived(hear: (job: TransferJob) => void) {
  hearers.add(hear)
  return () => void hearers.delete(hear)
}

async function hear(jobs: TransferJob[]) {
  const strange = new Set<string>()
  for (const { sessionId, parentBatchId } of jobs)
    if (parentBatchId && !tallyOf(sessionId).rows.has(parentBatchId)) strange.add(sessionId)
  await Promise.allSettled([...strange].map((sessionId) => loadFolders(sessionId, tallyOf(sessionId))))
  for (const job of jobs)
    if (tallyOf(job.sessionId).hear(job, Date.now())) hearers.forEach((hear) => hear(job))
  changed()
}

/** Keeps up with what is copied until the function that it gives is called. */
export function followTransfers() {
  // One after the other, as they came: some have to wait for what is known of a folder.
  let heard = Promise.resolve()
  const look = ({ tabs }: SessionState) => {
    const used = Object.values(tabs).flatMap(({ sftpSessionId, metadata }) => [
      sftpSessionId,
      metadata.fileSessionId,
    ])
    for (const id of tallies.keys()) if (!used.includes(id)) tallies.delete(id)
    for (const id of used) if (id) tallyOf(id)
  }
  const stops = [
    watch(useWorkspace, look),
    on("sftp-jobs-changed", (jobs) => void (heard = heard.then(() => hear(jobs)))),
    followCopies(),
  ]
  return () => {
    stops.forEach((stop) => stop())
    tallies.clear()
  }
}

/** How many files the back end is asked to take at once. */
const handful = 100

/** In milliseconds: who strikes a key again before a copy has begun, or so soon after it, wants the same once. */
const twice = 2000
let last = { copy: "", until: 0 }

/** Copies entries into a folder of the other side. What is in the way is asked about in the queue, and what can't be
 *  copied stands there too. */
export async function copyEntries(
  sessionId: string,
  direction: Direction,
  entries: readonly FileEntry[],
  folder: string,
) {
  const copied = [sessionId, direction, folder, ...entries.map(({ path }) => path)].join("\0")
  if (copied === last.copy && Date.now() < last.until) return
  const begun = (last = { copy: copied, until: Infinity })
  for (let first = 0; first < entries.length; first += handful)
    await Promise.all(
      entries.slice(first, first + handful).map((entry) => copy(sessionId, direction, entry, folder)),
    )
  begun.until = Date.now() + twice
}

async function copy(sessionId: string, direction: Direction, entry: FileEntry, folder: string) {
  const tally = tallyOf(sessionId)
  const target = inFolder(folder, entry.name)
  const paths =
    direction === "upload"
      ? { sessionId, localPath: entry.path, remotePath: target }
      : { sessionId, localPath: target, remotePath: entry.path }
  const again = (sessionId: string) => copy(sessionId, direction, entry, folder)
  const copyFolder = async () => {
    // It's looked through first, which may take its time.
    const row = tally.expect(entry.name, direction, again)
    changed()
    try {
      tally.addFolder(await call(`sftp_enqueue_directory_${direction}`, { ...paths, partsMayFail: true }))
      tally.rows.delete(row.id)
    } catch (reason) {
      tally.refuse(row, String(reason))
    }
  }
  if (entry.isDir) await copyFolder()
  else
    try {
      await call(`sftp_enqueue_${direction}`, paths)
    } catch (reason) {
      // A link doesn't say where it leads before somebody looks.
      if (await isFolder(sessionId, direction, entry.path)) await copyFolder()
      else tally.refuse(tally.expect(entry.name, direction, again), String(reason))
    }
  changed()
}

async function isFolder(sessionId: string, direction: Direction, path: string) {
  const found =
    direction === "upload"
      ? call("local_get_path_info", { path })
      : call("sftp_check_exists", { sessionId, path })
  return !!(await found.catch(() => null))?.isDir
}

export const pause = ({ id }: Row) => call("sftp_pause_job", { jobId: id })
export const goOn = ({ id }: Row) => call("sftp_resume_job", { jobId: id })
export const stop = ({ id }: Row) => call("sftp_cancel_job", { jobId: id })

export async function tryAgain(sessionId: string, { id, again }: Row) {
  if (!again) return call("sftp_retry_job", { jobId: id })
  tallyOf(sessionId).rows.delete(id)
  await again(sessionId)
}

export const answer = (jobId: string, policy: ConflictPolicy, wholeBatch: boolean) =>
  call("sftp_resolve_conflict", { jobId, policy, wholeBatch })

/** Clears away what is done. What has failed can be tried again, and goes only when nothing else is left to clear. */
export async function clear(sessionId: string) {
  const tally = tallyOf(sessionId)
  const { done, failed } = tally.finished()
  // The back end forgets all that has ended.
  if (!done.length || !failed.length) await call("sftp_clear_finished_jobs", { sessionId })
  tally.clear(done.length ? done : failed)
  changed()
}

/** What waits for the user in the transfers of some panes, or how far they are. */
export function useTransferNews(panes: readonly SessionTab[]): { word: string; tone: StateName } | undefined {
  const ids = panes.flatMap(({ type, sftpSessionId }) => (type === "sftp" && sftpSessionId) || [])
  // A text, so that a tab is only drawn anew when it says something else.
  const news = useChanges(() => newsOf(ids.flatMap((id) => tallies.get(id) ?? [])))
  if (!news) return undefined
  const [tone, word] = news.split(":") as [StateName, string]
  return { tone, word }
}

/** The class of a word, a colon and the word. */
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

/** What would end with a tab of files, in a sentence. */
export function transfersOf({ sftpSessionId, title }: SessionTab) {
  const rows = [...(tallies.get(sftpSessionId ?? "")?.rows.values() ?? [])].filter(
    ({ load }) => load.unfinished,
  )
  if (!rows.length) return undefined
  const directions = new Set(rows.map(({ load }) => load.direction))
  const way = directions.size > 1 ? "with" : directions.has("upload") ? "to" : "from"
  return `${counted(rows.length, "transfer")} ${way} ${plain(title)} will be stopped.`
}
