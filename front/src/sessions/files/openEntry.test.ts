import { expect, test } from "vitest"

import "../../../stand-in/backend"
import { call } from "../../backend"
import { openTab, update, useWorkspace } from "../../workspace/workspace"
import { localEditorOf } from "../editor/editorOf"
import { listsOf } from "./lists"
import { openEntry } from "./openEntry"

test("a file whose editor has just been closed opens in a new one", async () => {
  const path = "/etc/motd"
  const list = await openTab({ title: "web", tabType: "sftp", status: "connected", metadata: {} })
  const closed = await openTab(localEditorOf(path))
  await call("session_close_tab", { tabId: closed }) // the page doesn't know yet
  const { local } = listsOf(list)
  await openEntry(list, "local", { name: "motd", path, isDir: false, isHidden: false })
  await update()
  expect(local.now.problem).toBeFalsy()
  const editors = Object.values(useWorkspace.getState().tabs).filter(({ type }) => type === "file-editor")
  expect(editors).toMatchObject([{ metadata: { localCurrentDirectory: path } }])
})
