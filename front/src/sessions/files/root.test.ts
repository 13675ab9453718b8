import { expect, test, vi } from "vitest"

import { bridge } from "../../../stand-in/backend"
import { until } from "../../ui/stores"
import { saveHost } from "../../vault/hosts/saveHosts"
import { loadHosts } from "../../vault/hosts/store"
import { followWorkspace, openTab, tabNow, useWorkspace } from "../../workspace/workspace"
import { editorOf } from "../editor/editorOf"
import { editAsRoot } from "../editor/editors"
import { filesOf } from "./filesOf"

vi.mock("../editor/editor", () => ({ Editor: class {} }))

test("a file that is edited as root leaves the list it was opened from as it is", async () => {
  followWorkspace()
  await loadHosts("me")
  const draft = { name: "web", host: "web", port: 22, username: "deploy", authType: "password" as const }
  const hostId = await saveHost(null, { ...draft, folderId: null, jumpHostIds: [], tags: [], notes: "" })
  const metadata = { remoteHome: "/home/deploy", privilegeMode: "standard" }
  const list = await openTab({ ...filesOf(hostId), status: "connected", sftpSessionId: "shared", metadata })
  await until(useWorkspace, ({ tabs }) => list in tabs)
  const editor = await openTab(editorOf(tabNow(list)!, "shared", "/etc/hosts"))
  await until(useWorkspace, ({ tabs }) => editor in tabs)

  const answer = bridge.invoke
  const invoke = vi.spyOn(bridge, "invoke").mockImplementation((command, args) => {
    const withPassword = command === "sftp_enable_elevation" && { ...args, password: "secret" }
    return answer(command, withPassword || args)
  })
  await editAsRoot(editor)
  await vi.waitFor(() => expect(tabNow(editor)!.metadata.privilegeMode).toBe("elevated"))
  expect(tabNow(list)).toMatchObject({ sftpSessionId: "shared", metadata: { privilegeMode: "standard" } })
  const { fileSessionId } = tabNow(editor)!.metadata
  expect(invoke).toHaveBeenCalledWith("sftp_enable_elevation", { sessionId: fileSessionId })
  expect(fileSessionId).not.toBe("shared")
})
