import { afterEach, expect, test, vi } from "vitest"

import { bridge } from "../../../stand-in/backend"
import { type SessionTab, thisWindow } from "../../backend"
import { useWorkspace } from "../../workspace/workspace"
import { copyEntries, copyTo } from "./copying"
import { listsOf } from "./lists"
import { followTransfers, onArrived } from "./transfers"

declare const standIn: { emit: (event: string, payload: unknown) => void }

afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

test("a copied folder is reported, also if it has no files", async () => {
  const batch = { batchId: "b", displayName: "empty", direction: "upload", totalFiles: 0, totalBytes: 0 }
  const answer = bridge.invoke
  vi.spyOn(bridge, "invoke").mockImplementation((command, args) =>
    command === "sftp_enqueue_directory_upload"
      ? Promise.resolve({ ...batch, localRootPath: "/home/me/empty" })
      : answer(command, args),
  )
  const arrived = vi.fn()
  onArrived(arrived)
  const folder = { name: "empty", path: "/home/me/empty", isDir: true, isHidden: false }
  await copyEntries("s", "upload", [folder], "/srv")
  expect(arrived).toHaveBeenCalledWith(
    expect.objectContaining({ direction: "upload", sessionId: "s", remotePath: "/srv/empty" }),
  )
})

test("nothing is copied to a list that shows no folder yet", async () => {
  const tab = { id: "files", sftpSessionId: "s", metadata: {} } as SessionTab
  useWorkspace.setState({ tabs: { files: tab } })
  const notes = { name: "notes", path: "/home/me/notes", isDir: false, isHidden: false }
  const invoke = vi.spyOn(bridge, "invoke")
  await copyTo({ pane: "files", side: "local", entries: [notes] }, "files", "remote")
  expect(listsOf("files").remote.now.problem).toBe("First open the folder to copy to.")
  expect(invoke).not.toHaveBeenCalledWith("sftp_enqueue_upload", expect.anything())

  // If one is being opened, the copy goes there.
  const { remote } = listsOf("files")
  await remote.go("/")
  remote.go("/srv")
  await copyTo({ pane: "files", side: "local", entries: [notes] }, "files", "remote")
  expect(invoke).toHaveBeenCalledWith(
    "sftp_enqueue_upload",
    expect.objectContaining({ remotePath: "/srv/notes" }),
  )
})

test("an accidental second copy is ignored, but a later one isn't, even if the clock was set back", async () => {
  vi.useFakeTimers()
  const invoke = vi.spyOn(bridge, "invoke")
  const report = { name: "report", path: "/home/me/report", isDir: false, isHidden: false }
  const copies = async () => {
    await copyEntries("s", "upload", [report], "/srv")
    return invoke.mock.calls.filter(([command]) => command === "sftp_enqueue_upload").length
  }
  expect([await copies(), await copies()]).toEqual([1, 1])
  vi.setSystemTime(Date.now() - 3_600_000)
  vi.advanceTimersByTime(600)
  expect(await copies()).toBe(2)
})

test("a hidden window leaves transfers alone until it gets a tab", async () => {
  vi.spyOn(thisWindow, "spare", "get").mockReturnValue(true)
  const invoke = vi.spyOn(bridge, "invoke")
  const tabs = { t: { id: "t", sftpSessionId: "other", metadata: {} } as SessionTab }
  const stop = followTransfers()
  useWorkspace.setState({ tabs })
  standIn.emit("sftp-jobs-changed", [
    { jobId: "j", sessionId: "other", parentBatchId: "b", status: "running" },
  ])
  await new Promise((resolve) => setTimeout(resolve))
  expect(invoke).not.toHaveBeenCalled()

  const window = {
    id: null,
    label: "main",
    activeTabId: "t",
    createdAt: 0,
    windowType: "connection",
  } as const
  useWorkspace.setState({ windows: { main: { ...window, tabIds: ["t"] } } })
  await vi.waitFor(() => expect(invoke).toHaveBeenCalledWith("sftp_list_jobs", { sessionId: "other" }))
  stop()
})
