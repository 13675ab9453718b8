import { expect, test, vi } from "vitest"

import { bridge } from "../../../stand-in/backend"
import { copyEntries } from "./copying"
import { onArrived } from "./transfers"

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
