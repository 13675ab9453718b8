import type { ReactElement } from "react"
import { expect, test, vi } from "vitest"

import { bridge } from "../../../stand-in/backend"
import { useQuestions } from "../../ui/questions"
import { until } from "../../ui/stores"
import { saveHost } from "../../vault/hosts/saveHosts"
import { loadHosts } from "../../vault/hosts/store"
import { followWorkspace, openTab, tabNow, useWorkspace } from "../../workspace/workspace"
import { editorOf } from "../editor/editorOf"
import { editAsRoot } from "../editor/editors"
import { filesOf } from "./filesOf"
import { giveKeyboard } from "../../ui/keyboard"
import { listsOf } from "./lists"
import { askForRoot, becomeRoot } from "./root"

vi.mock("../editor/editor", () => ({ Editor: class {} }))
vi.mock("../../ui/keyboard", async (original) => ({ ...(await original<object>()), giveKeyboard: vi.fn() }))

const draft = { name: "web", host: "web", port: 22, username: "deploy", authType: "password" as const }

test("sudo's password is asked for only after the host's key has been confirmed", async () => {
  followWorkspace()
  await loadHosts("me")
  const hostId = await saveHost(null, { ...draft, folderId: null, jumpHostIds: [], tags: [], notes: "" })
  const metadata = { username: "deploy" }
  const pane = await openTab({ ...filesOf(hostId), status: "connected", sftpSessionId: "files", metadata })
  await until(useWorkspace, ({ tabs }) => pane in tabs)
  const answer = bridge.invoke
  const hostKey = { hostname: "web", port: 22, fingerprint: "SHA256:web", hostKeyType: "ssh-ed25519" }
  const invoke = vi.spyOn(bridge, "invoke").mockImplementation((command, args) => {
    if (command === "sftp.confirm_host_key") return Promise.resolve(null)
    return command === "sftp_enable_elevation"
      ? Promise.resolve({ status: "passwordRequired", hostKey })
      : answer(command, args)
  })
  const asked = () =>
    useQuestions
      .getState()
      .questions.find(({ place }) => place === pane)
      ?.show() as ReactElement
  await askForRoot(pane, { label: "Browse as root", what: "show files as root" })
  const { type, props } = asked() as ReactElement<{ pane: string; wish: object; hostKey: object }>
  expect(props.hostKey).toEqual(hostKey)
  const question = (type as (props: object) => ReactElement<{ answer: (accept: boolean) => Promise<void> }>)(
    props,
  )
  await question.props.answer(true)
  expect(invoke).toHaveBeenCalledWith("sftp.confirm_host_key", {
    sessionId: "files",
    fingerprint: "SHA256:web",
  })
  expect(asked().props).not.toHaveProperty("hostKey")
  await question.props.answer(false)
  expect(asked()).toBeUndefined()
  invoke.mockRestore()
})

test("a file that is edited as root leaves the list it was opened from as it is", async () => {
  followWorkspace()
  await loadHosts("me")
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

test("a list that becomes root gets the keyboard, and holds keys back until it shows the folder", async () => {
  followWorkspace()
  await loadHosts("me")
  const hostId = await saveHost(null, { ...draft, folderId: null, jumpHostIds: [], tags: [], notes: "" })
  const metadata = { remoteHome: "/home/deploy", privilegeMode: "standard" }
  const pane = await openTab({ ...filesOf(hostId), status: "connected", sftpSessionId: "root", metadata })
  await until(useWorkspace, ({ tabs }) => pane in tabs)
  const { remote } = listsOf(pane)
  remote.endWaiting(true)
  const answer = bridge.invoke
  const waits: boolean[] = []
  const invoke = vi.spyOn(bridge, "invoke").mockImplementation((command, args) => {
    if (command === "session.change_tab") waits.push(remote.isOpening)
    const withPassword = command === "sftp_enable_elevation" && { ...args, password: "secret" }
    return answer(command, withPassword || args)
  })
  await becomeRoot(pane)
  invoke.mockRestore()
  expect(giveKeyboard).toHaveBeenCalled()
  expect(waits[0]).toBe(true)
  expect([remote.isOpening, remote.now.problem]).toEqual([false, null])
})
