// What is copied in one file session, as a person sees it: a folder is one thing, however many files are in it. A
// change of a job costs the same whether there are ten or a hundred thousand.

import type { Direction, JobStatus, TransferBatch, TransferJob } from "../../backend"
import type { StateName } from "../../ui/State"
import { nameOf } from "../../ui/paths"
import { Pace } from "./transferPace"

/** How far some files are. */
export class Load {
  readonly jobs: Record<JobStatus, number> = {
    queued: 0,
    running: 0,
    paused: 0,
    conflict: 0,
    failed: 0,
    cancelled: 0,
    completed: 0,
  }
  copied = 0
  skipped = 0
  skippedBytes = 0
  /** When the last of them was through, if that was heard. */
  endedAt: number | undefined
  readonly pace = new Pace()

  constructor(
    readonly direction: Direction,
    public files: number,
    public bytes = 0,
  ) {
    this.jobs.queued = files
  }

  get unfinished() {
    const { queued, running, paused, conflict } = this.jobs
    return queued + running + paused + conflict
  }

  get state(): StateName {
    // Between two small files nothing may be running.
    if (this.jobs.queued && this.jobs.completed) return "running"
    return states.find(([status]) => this.jobs[status])?.[1] ?? "done"
  }
}

/** The first that some files have is that of them all. */
const states: [JobStatus, StateName][] = [
  ["running", "running"],
  ["queued", "waiting"],
  ["paused", "paused"],
  ["conflict", "asks"],
  ["failed", "failed"],
  ["cancelled", "stopped"],
]

/** A line of the queue: a file, or a folder with all that is in it. */
export interface Row {
  /** A job's or a folder's, as the commands take it. */
  id: string
  name: string
  isFolder: boolean
  load: Load
  /** What it came together with. */
  group: Load
  /** The file that is being copied. */
  current: string
  /** Files that couldn't be copied, the first of many, with the reasons. */
  failures: Map<string, { name: string; reason: string }>
  /** Asks the back end again, in this session, for what it hasn't taken. Nothing else can be done with that. */
  again?: (sessionId: string) => unknown
}

/** A file that has another one in its way. */
export interface Asking {
  job: TransferJob
  name: string
}

interface Seen {
  row: Row
  status: JobStatus
  copied: number
  bytes: number
}

const over = new Set<JobStatus>(["completed", "failed", "cancelled"])
const mostFailures = 100
/** In milliseconds. Small files may be through before the next one is known. */
const shortRest = 1000
const withoutSlash = (path: string) => path.replace(/(.)\/+$/, "$1")

/** Whether the answer to a conflict left a file out. */
export const isSkipped = ({
  status,
  totalBytes = 0,
  transferredBytes,
}: Pick<TransferJob, "status" | "totalBytes" | "transferredBytes">) =>
  status === "completed" && totalBytes > 0 && transferredBytes === 0

/** By their ids: what was cleared away doesn't come back when a lost session is made anew. */
const cleared = new Set<string>()

export class Tally {
  readonly rows = new Map<string, Row>()
  /** By the jobs' ids. */
  readonly asking = new Map<string, Asking>()
  /** What was through last. */
  last: Row | undefined
  private readonly seen = new Map<string, Seen>()
  /** Where the folders begin on this computer. */
  private readonly roots = new Map<string, string>()
  /** Single files that came without a rest between them. */
  private readonly groups: Partial<Record<Direction, Load>> = {}

  addFolder({ batchId, displayName, direction, totalFiles, totalBytes, localRootPath }: TransferBatch) {
    if (this.rows.has(batchId) || cleared.has(batchId)) return
    this.roots.set(batchId, withoutSlash(localRootPath))
    const row = this.addRow(batchId, displayName, new Load(direction, totalFiles, totalBytes))
    row.isFolder = true
    if (!totalFiles) this.last = row
  }

  /** Takes in how a job is now. Says whether its file has just arrived. Without a time it comes from a listing, which
   *  may repeat what is known. */
  hear(job: TransferJob, now?: number): boolean {
    if (cleared.has(job.parentBatchId ?? job.jobId)) return false
    const seen = this.seen.get(job.jobId) ?? this.begin(job, now)
    const isKnown = now === undefined && seen.status === job.status
    if (seen.status === "completed" || (isKnown && over.has(job.status))) return false
    const { row } = seen
    const { jobId, status, transferredBytes } = job
    const name = this.nameIn(row, job)
    const bytes = job.totalBytes ?? Math.max(seen.bytes, transferredBytes)
    const skipped = isSkipped({ status, totalBytes: bytes, transferredBytes })
    const copied = status === "completed" ? bytes : transferredBytes
    for (const load of row.group === row.load ? [row.load] : [row.load, row.group]) {
      --load.jobs[seen.status]
      ++load.jobs[status]
      load.copied += copied - seen.copied
      if (!row.isFolder) load.bytes += bytes - seen.bytes
      if (skipped) {
        ++load.skipped
        load.skippedBytes += bytes
      }
      if (!load.unfinished) load.endedAt = now
    }
    seen.status = status
    seen.copied = copied
    seen.bytes = bytes

    if (status === "running" || status === "completed") row.current = name
    if (status === "conflict") this.asking.set(jobId, { job, name })
    else this.asking.delete(jobId)
    if (status !== "failed") row.failures.delete(jobId)
    else if (row.failures.size < mostFailures)
      row.failures.set(jobId, { name, reason: job.errorMessage ?? "" })
    if (!row.load.unfinished) this.last = row
    return status === "completed" && !skipped
  }

  /** A line for what the back end has been asked for and hasn't taken yet. */
  expect(name: string, direction: Direction, again: (sessionId: string) => unknown): Row {
    const row = this.addRow(crypto.randomUUID(), name, new Load(direction, 1))
    row.again = again
    return row
  }

  refuse(row: Row, reason: string) {
    Object.assign(row.load.jobs, { queued: 0, failed: 1 })
    row.failures.set(row.id, { name: row.name, reason })
    this.last = row
  }

  /** What has ended, with all of its files or not. */
  finished() {
    const ended = [...this.rows.values()].filter(({ load }) => !load.unfinished)
    const hasFailed = ({ load }: Row) => load.jobs.failed > 0
    return { done: ended.filter((row) => !hasFailed(row)), failed: ended.filter(hasFailed) }
  }

  /** Keeps only jobs and folders with these ids, and what the back end hasn't taken. */
  keep(ids: ReadonlySet<string>) {
    for (const { id, again } of this.rows.values()) if (!again && !ids.has(id)) this.rows.delete(id)
    for (const id of this.asking.keys()) if (!ids.has(id)) this.asking.delete(id)
  }

  clear(rows: Row[]) {
    for (const { id } of rows) {
      this.rows.delete(id)
      cleared.add(id)
    }
  }

  private addRow(id: string, name: string, load: Load, group = load): Row {
    const row: Row = { id, name, isFolder: false, load, group, current: name, failures: new Map() }
    this.rows.set(id, row)
    return row
  }

  private begin(job: TransferJob, now?: number): Seen {
    const row = this.rows.get(job.parentBatchId ?? "") ?? this.addFile(job, now)
    const seen: Seen = { row, status: "queued", copied: 0, bytes: 0 }
    this.seen.set(job.jobId, seen)
    return seen
  }

  private addFile({ jobId, direction, localPath, remotePath }: TransferJob, now = Infinity): Row {
    let group = this.groups[direction]
    const goesOn = group && (group.unfinished || now - (group.endedAt ?? 0) < shortRest)
    if (!group || !goesOn) group = this.groups[direction] = new Load(direction, 0)
    ++group.files
    ++group.jobs.queued
    const source = direction === "upload" ? localPath : remotePath
    return this.addRow(jobId, nameOf(source), new Load(direction, 1), group)
  }

  /** With the folder that it came with: "images/products/lamp.webp". */
  private nameIn(row: Row, { localPath }: TransferJob) {
    return row.isFolder ? row.name + localPath.slice(this.roots.get(row.id)!.length) : row.name
  }
}
