import { expect, test } from "vitest"

import "../../../stand-in/backend"
import { type SessionTab, call } from "../../backend"
import { useQuestions } from "../../ui/questions"
import { loadCopies, openCopiesOf, stopCopy } from "./openCopies"

test("stopping a file that is open elsewhere asks only while its changes aren't on the host", async () => {
  const sessionId = "s"
  const open = (remotePath: string) =>
    call("sftp_open_with_external", { sessionId, remotePath, programPath: "xdg-open" })
  const list = () => call("sftp_list_file_watchers", { sessionId })
  const saved = await open("/srv/saved.txt")
  const changed = await open("/srv/changed.txt")
  const { localPath, remotePath } = changed
  await loadCopies(sessionId)
  const warning = () => openCopiesOf({ sftpSessionId: sessionId } as SessionTab)
  expect(warning()).toMatch(/^2 files may still be open/)
  await call("sftp_enqueue_upload", { sessionId, localPath, remotePath })

  await stopCopy(saved)
  expect(await list()).toEqual([changed])
  expect(warning()).toMatch(/^changed.txt may still be open in the default program/)
  stopCopy(changed)
  await expect.poll(() => useQuestions.getState().questions.length).toBe(1)
  expect(await list()).toEqual([changed])
})
