import { expect, test } from "vitest"

import "../../../stand-in/backend"
import { call } from "../../backend"
import { useQuestions } from "../../ui/questions"
import { stopCopy } from "./openCopies"

test("stopping a file that is open elsewhere asks only while its changes aren't on the host", async () => {
  const sessionId = "s"
  const open = (remotePath: string) =>
    call("sftp_open_with_external", { sessionId, remotePath, programPath: "xdg-open" })
  const list = () => call("sftp_list_file_watchers", { sessionId })
  const saved = await open("/srv/saved.txt")
  const changed = { ...(await open("/srv/changed.txt")), state: "away" as const }

  await stopCopy(saved)
  expect(await list()).toHaveLength(1)
  stopCopy(changed)
  await expect.poll(() => useQuestions.getState().questions.length).toBe(1)
  expect(await list()).toHaveLength(1)
})
