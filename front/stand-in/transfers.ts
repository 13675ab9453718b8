import type { ConflictPolicy, Direction, JobStatus, TransferBatch, TransferJob } from "../src/backend"
import type { Answers, Emit } from "./part"

// Simulates transfers. With `?example`, they are those of vostel's screenshots.

const home = "/home/mira/projects/shop/dist"
const host = "/srv/shop/current/public"
const MB = 1e6
const today = new Date().setHours(13, 52, 0) / 1000
const earlier = new Date("2026-12-29T09:31:00").getTime() / 1000

export const transfers = (emit: Emit): Answers => {
  const jobs = new Map<string, TransferJob>()
  const batches: TransferBatch[] = []
  /** In bytes per second. */
  const speed = 6.2 * MB
  const tick = 100

  /** The example's transfers belong to the first session that asks for them, except that of "nas", which is open from
   *  the start. */
  function ofSession(sessionId: string) {
    for (const each of [...jobs.values(), ...batches])
      if (each.sessionId === "example" && sessionId !== "nas") each.sessionId = sessionId
    return (each: { sessionId: string }) => each.sessionId === sessionId
  }

  const tell = (...changed: TransferJob[]) => emit("sftp-jobs-changed", structuredClone(changed))

  function add(direction: Direction, name: string, totalBytes: number, more: Partial<TransferJob> = {}) {
    const job: TransferJob = {
      jobId: crypto.randomUUID(),
      sessionId: "example",
      direction,
      localPath: `${home}/${name}`,
      remotePath: `${host}/${name}`,
      status: "queued",
      totalBytes,
      transferredBytes: 0,
      ...more,
    }
    jobs.set(job.jobId, job)
    return job
  }

  function addFolder(name: string, files: number, bytes: number, done: number, copied: number) {
    const batch: TransferBatch = {
      batchId: crypto.randomUUID(),
      sessionId: "example",
      direction: "upload",
      displayName: name,
      localRootPath: `${home}/${name}`,
      remoteRootPath: `${host}/${name}`,
      totalFiles: files,
      totalDirectories: 1,
      totalBytes: bytes,
      createdAt: Date.now(),
    }
    batches.push(batch)
    for (let file = 0; file < files; ++file) {
      const isDone = file < done
      const size = isDone ? copied / done : (bytes - copied) / (files - done)
      add("upload", `${name}/products/lamp-brass-${file - done + 2}x.webp`, size, {
        parentBatchId: batch.batchId,
        status: isDone ? "completed" : "queued",
        transferredBytes: isDone ? size : 0,
      })
    }
  }

  function example() {
    add("upload", "checkout.html", 14_200, { status: "conflict" })
    addFolder("images", 214, 44.9 * MB, 87, 18.4 * MB)
    add("download", "access.log.2.gz", 290 * MB, { status: "running", transferredBytes: 212 * MB })
    add("download", "shop-2026-12-30.dump", 4200 * MB, { status: "paused", transferredBytes: 1100 * MB })
    add("upload", "uploads.tar.gz", 900 * MB, { status: "failed", errorMessage: "No space left on device" })
    add("upload", "search-index.json", 4.9 * MB)
    addFolder("assets", 38, 6.1 * MB, 38, 6.1 * MB)
    add("upload", "index.html", 22_700, { status: "completed", transferredBytes: 22_700 })
  }

  /** Continues two files at a time. */
  function goOn() {
    const running = [...jobs.values()].filter(({ status }) => status === "running")
    for (const job of jobs.values())
      if (running.length < 2 && job.status === "queued")
        running.push(Object.assign(job, { status: "running" }))
    for (const job of running) {
      job.transferredBytes = Math.min(job.totalBytes!, job.transferredBytes + (speed * tick) / 1000)
      if (job.transferredBytes === job.totalBytes) job.status = "completed"
    }
    if (running.length) tell(...running)
  }

  function change(id: string, from: JobStatus[], to: JobStatus, more: Partial<TransferJob> = {}) {
    const ours = [...jobs.values()].filter(({ jobId, parentBatchId }) => jobId === id || parentBatchId === id)
    const changed = ours.filter(({ status }) => from.includes(status))
    changed.forEach((job) => Object.assign(job, { status: to }, more))
    tell(...changed)
  }

  const enqueue =
    (direction: Direction) =>
    ({ sessionId, localPath, remotePath }: TransferJob) => {
      const job = add(direction, "", 2 * MB, { sessionId, localPath, remotePath })
      tell(job)
      return job.jobId
    }

  if (new URLSearchParams(globalThis.location?.search).has("example")) {
    example()
    setInterval(goOn, tick)
  }
  return {
    sftp_enqueue_upload: enqueue("upload"),
    sftp_enqueue_download: enqueue("download"),
    "sftp.enqueue_files"({ sessionId, direction, files }) {
      for (const file of files) enqueue(direction)({ sessionId, ...file })
      return []
    },
    sftp_list_jobs: ({ sessionId }) => [...jobs.values()].filter(ofSession(sessionId)),
    sftp_list_transfer_batches: ({ sessionId }) => batches.filter(ofSession(sessionId)),
    sftp_clear_finished_jobs() {
      for (const [id, { status }] of jobs)
        if (["completed", "failed", "cancelled"].includes(status)) jobs.delete(id)
    },
    sftp_pause_job: ({ jobId }) => change(jobId, ["queued", "running"], "paused"),
    sftp_resume_job: ({ jobId }) => change(jobId, ["paused"], "queued"),
    sftp_cancel_job: ({ jobId }) => change(jobId, ["queued", "running", "paused", "conflict"], "cancelled"),
    sftp_retry_job: ({ jobId }) => change(jobId, ["failed", "cancelled"], "queued", { transferredBytes: 0 }),
    sftp_resolve_conflict({ jobId, policy }: { jobId: string; policy: ConflictPolicy }) {
      change(jobId, ["conflict"], policy === "skip" ? "completed" : "queued")
    },
    sftp_get_job_conflict({ jobId }) {
      const { localPath, remotePath } = jobs.get(jobId)!
      return {
        jobId,
        source: { name: "checkout.html", path: localPath, size: 14_200, modified: today, isDir: false },
        target: { name: "checkout.html", path: remotePath, size: 13_900, modified: earlier, isDir: false },
      }
    },
  }
}
