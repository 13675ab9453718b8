import { expect, test } from "vitest"

import type { Direction, ErrorKind, JobStatus, TransferBatch, TransferJob } from "../../backend"
import { Pace } from "./transferPace"
import { Tally, worstOf } from "./transferTally"
import { copiedOf, failedOf } from "./transferTexts"
import { newsOf } from "./transfers"

const folder: TransferBatch = {
  batchId: "images",
  sessionId: "s",
  direction: "upload",
  displayName: "images",
  localRootPath: "/home/me/images/",
  remoteRootPath: "/srv/images",
  totalFiles: 3,
  totalDirectories: 1,
  totalBytes: 300,
  createdAt: 0,
}
const job = (jobId: string, status: JobStatus, transferredBytes = 0, more: Partial<TransferJob> = {}) => ({
  jobId,
  sessionId: "s",
  direction: "upload" as const,
  localPath: `/home/me/images/${jobId}`,
  remotePath: `/srv/images/${jobId}`,
  status,
  totalBytes: 100,
  transferredBytes,
  parentBatchId: "images",
  ...more,
})

test("a link that was to be replaced with the others fails for a reason that users understand", () => {
  const tally = new Tally()
  tally.addFolder(folder)
  const errorMessage = "Invalid input: Refusing to upload through a symbolic link: /srv/images/1"
  tally.update(job("1", "failed", 0, { errorMessage }))
  expect([...tally.rows.get("images")!.failures.values()]).toMatchObject([
    { reason: "It can’t replace a link" },
  ])
})

test("a folder is one line, whatever the states of its files", () => {
  const tally = new Tally()
  tally.addFolder(folder)
  const row = tally.rows.get("images")!
  expect(row.load.state).toBe("waiting")

  tally.update(job("a/1", "running", 40))
  expect(row.current).toBe("images/a/1")
  expect(row.load).toMatchObject({ state: "running", copied: 40, unfinished: 3 })
  expect(tally.update(job("a/1", "completed", 100))).toBe(true)
  expect(tally.update(job("a/1", "completed", 100))).toBe(false) // reported twice, counted once

  tally.update(job("2", "conflict"))
  expect(tally.asking.get("2")!.name).toBe("images/2")
  tally.update(job("3", "failed", 10, { errorMessage: "No space left on device" }))
  expect(row.load.state).toBe("asks")
  expect(tally.update(job("2", "completed"), 5)).toBe(false) // skipped
  expect(row.load).toMatchObject({ state: "failed", files: 3, skipped: 1, copied: 210, endedAt: 5 })
  expect([...row.failures.values()]).toMatchObject([{ name: "images/3", reason: "No space left on device" }])

  expect(tally.finished()).toEqual({ done: [], failed: [row] })
  tally.update(job("3", "queued"))
  tally.update(job("3", "completed", 100))
  expect(row.load).toMatchObject({ state: "done", bytes: 300, copied: 300 })
  tally.clear(tally.finished().done)
  tally.update(job("3", "completed", 100)) // reported again by a new session
  expect(tally.rows.size).toBe(0)
})

test("a link that isn't copied says so in few words", () => {
  const tally = new Tally()
  const reasonIn = (direction: Direction) => {
    const link = job(direction, "failed", 0, {
      direction,
      parentBatchId: undefined,
      errorKind: "linkNotCopied",
    })
    tally.update(link)
    return tally.rows.get(direction)!.failures.get(direction)!.reason
  }
  expect(reasonIn("upload")).toBe("Symbolic links can’t be uploaded")
  expect(reasonIn("download")).toBe("Links to folders and broken links aren’t downloaded")
})

test("a folder says how many of its files failed, and the most serious reason", () => {
  const tally = new Tally()
  const parentBatchId = "backup"
  tally.addFolder({ ...folder, batchId: parentBatchId, totalFiles: 8000 })
  const row = tally.rows.get(parentBatchId)!
  const fail = (id: string, errorKind: ErrorKind, errorMessage: string) =>
    tally.update(
      job(id, "failed", 0, { parentBatchId, errorKind, errorMessage: `IO error: ${errorMessage}` }),
    )
  fail("socket", "notAFile", "Not a regular file")
  expect([failedOf(row), worstOf(row)!.reason]).toEqual(["images/socket", "Not a regular file"])
  for (let file = 0; file < 300; ++file) fail(`${file}`, "noPermission", "Permission denied")
  expect([failedOf(row), worstOf(row)!.reason]).toEqual(["301 of 8000 files", "Permission denied"])
  fail("last", "noSpace", "No space left on device")
  expect([failedOf(row), worstOf(row)!.reason]).toEqual(["302 of 8000 files", "No space left on device"])
})

test.each<[Direction, Partial<TransferJob>]>([
  ["upload", { remotePath: "/srv/lamp (1).webp" }],
  ["download", { localPath: "/home/me/lamp (1).webp" }],
])("a file that was kept beside another one has its new name: %s", (direction, stored) => {
  const tally = new Tally()
  const paths = { localPath: "/home/me/lamp.webp", remotePath: "/srv/lamp.webp" }
  const lamp = { ...paths, direction, parentBatchId: undefined }
  tally.update(job(direction, "conflict", 0, lamp))
  expect(tally.asking.get(direction)!.name).toBe("lamp.webp")
  tally.update(job(direction, "completed", 100, { ...lamp, ...stored }))
  expect(tally.last!.name).toBe("lamp (1).webp")
})

test("a copied file that turns out to be missing is no longer copied", () => {
  const tally = new Tally()
  const parentBatchId = "stick"
  tally.addFolder({ ...folder, batchId: parentBatchId, totalFiles: 2 })
  for (const id of ["a", "b"]) tally.update(job(id, "completed", 100, { parentBatchId }), 1)
  const { load } = tally.rows.get(parentBatchId)!
  tally.update(job("a", "failed", 0, { parentBatchId, errorMessage: "Input/output error" }), 2)
  expect(load.jobs).toMatchObject({ completed: 1, failed: 1 })
  tally.update(job("b", "queued", 0, { parentBatchId }), 3)
  expect(load).toMatchObject({ copied: 0, unfinished: 1 })
})

test("a stopped folder shows how much of it was copied", () => {
  const tally = new Tally()
  const parentBatchId = "stopped"
  tally.addFolder({ ...folder, batchId: parentBatchId })
  const { group } = tally.rows.get(parentBatchId)!
  tally.update(job("1", "completed", 100, { parentBatchId }))
  for (const id of ["2", "3"]) tally.update(job(id, "cancelled", 0, { parentBatchId }))
  expect(copiedOf(group)).toBe("1 of 3 files, 100 of 300 B")
  for (const id of ["2", "3"]) tally.update(job(id, "completed", 100, { parentBatchId }))
  expect(copiedOf(group)).toBe("3 files, 300 B")
})

test("a failure is settled once the same file has been copied, in whichever transfer", () => {
  const tally = new Tally()
  const alone = { parentBatchId: undefined }
  const parentBatchId = "trip"
  tally.addFolder({ ...folder, batchId: parentBatchId, totalFiles: 1 })
  const path = { localPath: "/home/me/images/private", remotePath: "/srv/images/private" }
  tally.update(job("3", "failed", 0, { ...path, parentBatchId })) // a folder that couldn't be read
  tally.update(job("4", "failed", 0, { ...path, ...alone }))
  const elsewhere = { localPath: "/else/private/a", remotePath: "/srv/images/private/a" }
  tally.update(job("5", "completed", 100, { ...elsewhere, ...alone }))
  expect(newsOf([tally])).toBe("failed:2 failed")

  const inside = { localPath: `${path.localPath}/a`, remotePath: `${path.remotePath}/a` }
  tally.update(job("6", "completed", 0, { ...inside, ...alone })) // skipped
  expect(newsOf([tally])).toBe("failed:2 failed")
  tally.update(job("7", "completed", 100, { ...inside, ...alone }))
  expect(newsOf([tally])).toBe("")
  expect(tally.rows.get(parentBatchId)!.failures.size).toBe(0)
  expect(tally.last!.id).toBe("7")
})

test("single files are counted together until there is a pause", () => {
  const tally = new Tally()
  const single = (id: string, status: JobStatus) =>
    tally.update(job(id, status, status === "completed" ? 100 : 0, { parentBatchId: undefined }))
  single("1", "queued")
  single("2", "queued")
  single("1", "completed")
  const { group } = tally.rows.get("2")!
  expect(group).toMatchObject({ files: 2, bytes: 200, copied: 100, unfinished: 1 })
  single("2", "completed")
  single("3", "queued")
  expect(tally.rows.get("3")!.group).toMatchObject({ files: 1, unfinished: 1 })
  expect(group).toMatchObject({ files: 2, unfinished: 0, state: "done" })
})

test("the remaining time counts down evenly, though the speed changes", () => {
  const pace = new Pace()
  const shown = []
  let done = 0
  for (let second = 0; second <= 8; ++second) {
    pace.update(done, 10_000, 1e6 + second * 1000)
    shown.push(pace.left(1e6 + second * 1000))
    done += second % 2 ? 1100 : 900
  }
  expect(shown).toEqual([undefined, 10, 9, 8, 7, 6, 5, 4, 3])
})

test("a transfer without progress shows neither speed nor remaining time", () => {
  const pace = new Pace()
  const at = (second: number) => 1e6 + second * 1000
  for (let second = 0; second <= 9; ++second) pace.update(Math.min(second, 3) * 1000, 10_000, at(second))
  expect([pace.speed, pace.left(at(9)), pace.isStalled(10_000, at(9))]).toEqual([0, undefined, true])
  pace.update(4000, 10_000, at(10))
  expect([pace.speed, pace.left(at(10)), pace.isStalled(10_000, at(10))]).toEqual([1000, 6, false])
})

test.each([
  ["50%", [job("1", "completed", 100), job("2", "running", 50)]],
  ["1 conflict", [job("1", "running", 50), job("2", "conflict")]],
  ["1 failed", [job("1", "failed"), job("2", "cancelled"), job("3", "cancelled")]],
  ["nothing", [job("1", "completed", 100), job("2", "completed", 100), job("3", "completed", 100)]],
])("a tab says of its transfers: %s", (word, jobs) => {
  const tally = new Tally()
  tally.addFolder({ ...folder, batchId: word })
  for (const each of jobs) tally.update({ ...each, parentBatchId: word })
  expect(newsOf([tally]).split(":")[1] ?? "nothing").toBe(word)
})

test("folders and files that are copied together are one group, also those that are empty", () => {
  const tally = new Tally()
  const copied = (jobId: string, now: number, more = {}) => {
    tally.update(job(jobId, "running", 50, more), now)
    tally.update(job(jobId, "completed", 100, more), now)
  }
  const single = { parentBatchId: undefined }
  copied("index.html", 1000, single)
  tally.addFolder({ ...folder, totalFiles: 0, totalBytes: 0, batchId: "empty" }, 1200)
  tally.addFolder({ ...folder, totalFiles: 2, totalBytes: 200, batchId: "styles" }, 1300)
  copied("1", 1400, { parentBatchId: "styles" })
  copied("2", 5000, { parentBatchId: "styles" })
  const { group, load } = tally.last!
  expect(group).toMatchObject({ items: 3, files: 3, bytes: 300, copied: 300, state: "done", endedAt: 5000 })
  expect(load).toMatchObject({ files: 2, bytes: 200, state: "done" })

  copied("later.html", 9000, single)
  expect(tally.last!.group).toMatchObject({ items: 1, files: 1 })
})
