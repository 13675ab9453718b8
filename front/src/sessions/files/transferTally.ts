// Sums up the transfers of one file session as the user sees them: a folder is one line, however many files it has.
// Updating a job takes the same time whether there are ten or a hundred thousand.

import type { Direction, ErrorKind, JobStatus, TransferBatch, TransferJob } from "../../backend"
import type { StateName } from "../../ui/State"
import { folderOf, nameOf } from "../../ui/paths"
import { withoutContext } from "../../ui/text"
import { Pace } from "./transferPace"

/** The progress of one or more files. */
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
  /** In a group: how many files and folders the user has chosen. */
  items = 0
  /** When the last file ended; undefined if that was before this page listened. */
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
    // Between two small files, no job may be running.
    if (this.jobs.queued && this.jobs.completed) return "running"
    return states.find(([status]) => this.jobs[status])?.[1] ?? "done"
  }
}

/** The overall state is the first of these that any file has. */
const states: [JobStatus, StateName][] = [
  ["running", "running"],
  ["queued", "waiting"],
  ["paused", "paused"],
  ["conflict", "asks"],
  ["failed", "failed"],
  ["cancelled", "stopped"],
]

/** A file that couldn't be copied. */
interface Failure {
  name: string
  reason: string
  kind: ErrorKind
}

/** The kinds of failures, the most serious one first, with a reason where the back end's isn't for users. All that aren't
 *  listed are like "other". */
const seriousness: { kind: ErrorKind; reason?: Record<Direction, string> }[] = [
  { kind: "noSpace" },
  { kind: "other" },
  { kind: "noPermission" },
  { kind: "notAFile" },
  {
    kind: "linkNotCopied",
    reason: {
      upload: "Symbolic links can’t be uploaded",
      download: "Links to folders and broken links aren’t downloaded",
    },
  },
]
const rankOf = (wanted: ErrorKind = "other"): number => {
  const rank = seriousness.findIndex(({ kind }) => kind === wanted)
  return rank < 0 ? rankOf() : rank
}

/** Returns the failure that the user should know of first. */
export function worstOf({ failures }: Row): Failure | undefined {
  let worst: Failure | undefined
  for (const failure of failures.values())
    if (!worst || rankOf(failure.kind) < rankOf(worst.kind)) worst = failure
  return worst
}

/** A file or a folder that is copied, with everything in it. */
export interface Row {
  /** The id of the job or folder, as commands take it. */
  id: string
  name: string
  isFolder: boolean
  load: Load
  /** The files and folders that were copied together with this one. */
  group: Load
  /** The name of the file that is being copied. */
  current: string
  /** Files that couldn't be copied, by job id. */
  failures: Map<string, Failure>
  /** Requests the transfer again. Only set if the back end hasn't accepted it yet; then no other command can be used on
   *  it. */
  again?: () => unknown
}

/** A file whose name already exists at the destination. */
export interface Asking {
  job: TransferJob
  name: string
}

/** Whether the file at the destination is an older version of the copied one, which someone else has changed meanwhile.
 *  Only files that are edited on this computer are uploaded with this policy. */
export const isOtherVersion = ({ job }: Asking) => job.conflictPolicy === "ask"

interface Seen {
  row: Row
  status: JobStatus
  copied: number
  bytes: number
}

const over = new Set<JobStatus>(["completed", "failed", "cancelled"])
/** In milliseconds. Small files that follow one another within this time are counted as one group, as each may be done
 *  before the next one is known. */
const shortRest = 1000

type Paths = Pick<TransferJob, "direction" | "localPath" | "remotePath">

/** Identifies what is copied, in whichever job. */
export const keyOf = ({ direction, localPath, remotePath }: Paths) =>
  [direction, localPath, remotePath].join("\0")

/** Where a file is copied to. After "Keep both", this is only known once it's there. */
const targetOf = ({ direction, localPath, remotePath }: Paths) =>
  direction === "upload" ? remotePath : localPath

/** Returns why a job failed, without the path, which its line shows. */
export function failureOf(job: Paths & Pick<TransferJob, "errorKind" | "errorMessage">) {
  const { errorKind, errorMessage = "", direction } = job
  // As after "Replace" for a whole folder.
  if (errorMessage.endsWith(`through a symbolic link: ${targetOf(job)}`)) return "It can’t replace a link"
  return seriousness[rankOf(errorKind)]!.reason?.[direction] ?? withoutContext(errorMessage)
}

const withoutSlash = (path: string) => path.replace(/(.)\/+$/, "$1")

/** Returns whether the file was skipped because of a conflict. */
export const isSkipped = ({
  status,
  totalBytes = 0,
  transferredBytes,
}: Pick<TransferJob, "status" | "totalBytes" | "transferredBytes">) =>
  status === "completed" && totalBytes > 0 && transferredBytes === 0

/** The ids of cleared jobs and folders, so that they don't come back with the next listing. */
const cleared = new Set<string>()

export class Tally {
  readonly rows = new Map<string, Row>()
  /** Conflicts by job id. */
  readonly asking = new Map<string, Asking>()
  /** The transfer that ended last. */
  last: Row | undefined
  private readonly seen = new Map<string, Seen>()
  /** Failed jobs by what they should have copied. */
  private readonly failed = new Map<string, TransferJob[]>()
  /** The folders' paths on this computer, by folder id. */
  private readonly roots = new Map<string, string>()
  /** The latest group in each direction. */
  private readonly groups: Partial<Record<Direction, Load>> = {}

  /** Adds a folder. Without `now`, it comes from a listing, and may have been copied long ago. */
  addFolder(folder: TransferBatch, now?: number) {
    const { batchId, displayName, direction, totalFiles, totalBytes, localRootPath } = folder
    if (this.rows.has(batchId) || cleared.has(batchId)) return
    this.roots.set(batchId, withoutSlash(localRootPath))
    const load = new Load(direction, totalFiles, totalBytes)
    const row = this.addRow(batchId, displayName, load, now === undefined ? load : this.join(load, now))
    row.isFolder = true
    if (!totalFiles) this.last = row
  }

  /** Updates a job. Returns whether its file has just been copied. Without `now`, the job comes from a listing, which
   *  may repeat what is known. */
  update(job: TransferJob, now?: number): boolean {
    if (cleared.has(job.parentBatchId ?? job.jobId)) return false
    const seen = this.seen.get(job.jobId) ?? this.begin(job, now)
    const isKnown = seen.status === job.status && (now === undefined || job.status === "completed")
    // Another transfer may have copied it since.
    const isOld = now === undefined && seen.status === "completed"
    if (isOld || (isKnown && over.has(job.status))) return false
    const { row } = seen
    const { jobId, status, transferredBytes } = job
    const name = this.nameIn(row, job)
    if (!row.isFolder) row.name = name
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
    else row.failures.set(jobId, { name, reason: failureOf(job), kind: job.errorKind ?? "other" })
    if (status === "failed") this.failed.set(keyOf(job), [...(this.failed.get(keyOf(job)) ?? []), job])
    else if (status === "completed" && !skipped) this.makeUpFor(job, now)
    if (!row.load.unfinished) this.last = row
    return status === "completed" && !skipped
  }

  /** Counts failed files as copied, now that another transfer has copied them: this file, or the folders around it
   *  that couldn't be read then. */
  private makeUpFor(job: TransferJob, now?: number) {
    let { localPath, remotePath } = job
    while (this.failed.size && localPath !== "/" && remotePath !== "/") {
      const key = keyOf({ ...job, localPath, remotePath })
      const failed = this.failed.get(key) ?? []
      this.failed.delete(key)
      for (const old of failed)
        this.update({ ...old, status: "completed", transferredBytes: old.totalBytes ?? 0 }, now)
      if (nameOf(localPath) !== nameOf(remotePath)) return
      localPath = folderOf(localPath)
      remotePath = folderOf(remotePath)
    }
  }

  /** Adds a line for a transfer that the back end hasn't accepted yet. */
  expect(key: string, name: string, direction: Direction, again: () => unknown): Row {
    const row = this.addRow(key, name, new Load(direction, 1))
    row.again = again
    return row
  }

  refuse(row: Row, reason: string, kind: ErrorKind = "other") {
    this.rows.set(row.id, row)
    Object.assign(row.load.jobs, { queued: 0, failed: 1 })
    row.failures.set(row.id, { name: row.name, reason, kind })
    this.last = row
  }

  /** Returns the transfers that have ended, split into those with and without failures. */
  finished() {
    const ended = [...this.rows.values()].filter(({ load }) => !load.unfinished)
    const hasFailed = ({ load }: Row) => load.jobs.failed > 0
    return { done: ended.filter((row) => !hasFailed(row)), failed: ended.filter(hasFailed) }
  }

  clear(rows: Row[]) {
    for (const { id } of rows) {
      this.rows.delete(id)
      cleared.add(id)
      if (this.last?.id === id) this.last = undefined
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

  private addFile(job: TransferJob, now = Infinity): Row {
    const load = new Load(job.direction, 1)
    return this.addRow(job.jobId, nameOf(targetOf(job)), load, this.join(load, now))
  }

  /** Adds a file or folder to the latest group, or begins another one. */
  private join({ direction, files, bytes }: Load, now: number): Load {
    let group = this.groups[direction]
    const goesOn = group && (group.unfinished || Math.abs(now - (group.endedAt ?? 0)) < shortRest)
    if (!group || !goesOn) group = this.groups[direction] = new Load(direction, 0)
    ++group.items
    group.files += files
    group.bytes += bytes
    group.jobs.queued += files
    if (!group.unfinished) group.endedAt = now // an empty folder
    return group
  }

  /** Returns a file's name, within its folder if it has one: "images/products/lamp.webp". */
  private nameIn(row: Row, job: TransferJob) {
    return row.isFolder
      ? row.name + job.localPath.slice(this.roots.get(row.id)!.length)
      : nameOf(targetOf(job))
  }
}
