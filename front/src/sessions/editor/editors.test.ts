import type { ReactElement } from "react"
import { beforeEach, expect, test, vi } from "vitest"

import { bridge } from "../../../stand-in/backend"
import { call } from "../../backend"
import type { Action } from "../../ui/actions"
import { openQuestion, useQuestions } from "../../ui/questions"
import { until } from "../../ui/stores"
import { saveHost } from "../../vault/hosts/saveHosts"
import { loadHosts } from "../../vault/hosts/store"
import { changeTab, followWorkspace, openTab, tabNow, useWorkspace } from "../../workspace/workspace"
import { filesOf } from "../files/filesOf"
import { connectFiles, followFiles } from "../files/sessions"
import { bringContent, connect, editorOn, followEditors, loadAgain, save, useEdited } from "./editors"
import { editorOf, localEditorOf } from "./editorOf"

vi.mock("../files/dragging", () => ({ hearDrops: () => () => {} }))

/** The text without its view, which requires a page. */
vi.mock("./editor", () => ({
  Editor: class {
    view = { destroy() {}, state: { doc: "" } }
    content = ""
    savedContent = ""
    loaded = false
    found = null
    constructor(
      _pane: string,
      _path: string,
      _locked: boolean,
      readonly tell: object,
    ) {}
    load(content: string, found: object, position = 0) {
      Object.assign(this, { content, savedContent: content, found, position, loaded: true })
    }
    wasSaved(_lines: object, found: object) {
      Object.assign(this, { savedContent: this.content, found })
    }
  },
}))

let pane = ""
beforeEach(async () => {
  const stops = [followWorkspace(), followEditors()]
  pane = await openTab(localEditorOf("/etc/motd"))
  await until(useWorkspace, ({ tabs }) => pane in tabs)
  await editorOn(pane).ready
  return () => stops.forEach((stop) => stop())
})

interface Asked {
  main: Action
  danger: Action
  children: ReactElement<{ children: string[] }>
}

/** Moves the tab to another window, and back here. */
async function moveAway() {
  const here = useWorkspace.getState()
  useWorkspace.setState({ windows: {} })
  await new Promise((resolve) => setTimeout(resolve))
  useWorkspace.setState(here)
}
const onDisk = () => call("local_read_text_file", { path: "/etc/motd" })

test("a tab that moves while it asks whether to replace a file can be saved afterwards", async () => {
  const write = (content: string) => call("local_write_text_file", { path: "/etc/motd", content })
  await write("theirs")
  Object.assign(editorOn(pane), { content: "ours" })
  const saving = save(pane)
  await until(useQuestions, ({ questions }) => questions.length > 0)
  await moveAway()
  await saving
  expect(await onDisk()).toBe("theirs")

  await editorOn(pane).ready
  Object.assign(editorOn(pane), { content: "ours" })
  await save(pane)
  expect(await onDisk()).toBe("ours")
})

test("a tab that moves while its file is checked overwrites nothing", async () => {
  const before = await onDisk()
  expect(before).not.toBe("")
  const { invoke } = bridge
  let moved!: () => void
  const moving = new Promise<void>((resolve) => (moved = resolve))
  vi.spyOn(bridge, "invoke").mockImplementation(async (command, args) => {
    if (command === "local_get_path_info") await moving
    return invoke(command, args)
  })
  const saving = save(pane)
  await new Promise((resolve) => setTimeout(resolve))
  await moveAway()
  moved()
  await saving
  expect(await onDisk()).toBe(before)
})

test("the cursor keeps its position in a tab that moves to another window", async () => {
  const { tell } = editorOn(pane) as unknown as { tell: { moved: (...where: number[]) => void } }
  tell.moved(7, 3, 120)
  await moveAway()
  await editorOn(pane).ready
  expect(editorOn(pane)).toMatchObject({ loaded: true, position: 120 })
})

test("a change that is made while a save looks at the file isn't overwritten", async () => {
  const theirs = (await onDisk()).replace(/./, "#")
  const { invoke } = bridge
  vi.spyOn(bridge, "invoke").mockImplementation(async (command, args) => {
    if (command !== "local_get_path_info") return invoke(command, args)
    await new Promise((resolve) => setTimeout(resolve))
    await invoke("local_write_text_file", { path: "/etc/motd", content: theirs })
    return { ...((await invoke(command, args)) as object), modified: 1 }
  })
  Object.assign(editorOn(pane), { content: "ours" })
  const saving = save(pane)
  await vi.waitFor(() => expect(useQuestions.getState().questions).toHaveLength(1))
  await moveAway()
  await saving
  expect(await onDisk()).toBe(theirs)
})

test("a file that was read before its editor opened isn't read again, unless it's reloaded", async () => {
  const invoke = vi.spyOn(bridge, "invoke")
  const reads = () => invoke.mock.calls.filter(([command]) => command === "local_read_text_file").length
  const id = crypto.randomUUID()
  bringContent(id, { found: null, content: "read before" })
  await openTab({ ...localEditorOf("/etc/hosts"), id })
  await until(useWorkspace, ({ tabs }) => id in tabs)
  await editorOn(id).ready
  expect([editorOn(id).content, reads()]).toEqual(["read before", 0])
  await loadAgain(id)
  expect(reads()).toBe(1)
})

test("text that is typed while its file is reloaded stays", async () => {
  Object.assign(editorOn(pane), { content: "theirs" })
  await save(pane)
  const reloading = loadAgain(pane)
  Object.assign(editorOn(pane), { content: "theirs, typed on" })
  await reloading
  expect(editorOn(pane).content).toBe("theirs, typed on")
})

test.each(["editor", "list"])(
  "after its host's address was edited and the %s has reconnected, a file is saved only if the user agrees",
  async (which) => {
    const stop = followFiles()
    await loadHosts("me")
    const login = { name: "two", port: 22, username: "deploy", authType: "password" as const }
    const draft = { ...login, folderId: null, jumpHostIds: [], tags: [], notes: "" }
    const hostId = await saveHost(null, { ...draft, host: "old.example.org" })
    const lost = crypto.randomUUID()
    const metadata = { remoteHome: "/home/deploy", server: "old.example.org:22" }
    const list = await openTab({ ...filesOf(hostId), status: "connected", sftpSessionId: lost, metadata })
    await until(useWorkspace, ({ tabs }) => list in tabs)
    const path = `/etc/${which}.conf`
    const editor = await openTab(editorOf(tabNow(list)!, lost, path))
    await until(useWorkspace, ({ tabs }) => editor in tabs)
    await editorOn(editor).ready
    const saved = () => call("sftp_read_file", { sessionId: lost, path })
    const type = (content: string) => Object.assign(editorOn(editor), { content })
    /** Saves, and answers the question. */
    const saveAnd = async (answer: boolean) => {
      const saving = save(editor)
      await until(useQuestions, ({ questions }) => questions.some(({ place }) => place === editor))
      const { questions } = useQuestions.getState()
      const { props } = questions.find(({ place }) => place === editor)!.show() as ReactElement<Asked>
      const { main, danger, children } = props
      expect(children.props.children.join("")).toMatch(/on old.example.org:22. .* on new.example.org:22./)
      ;(answer ? danger : main).act()
      await saving
    }

    await saveHost(hostId, { ...draft, host: "new.example.org" })
    type("on the old server")
    await save(editor) // the connection is still that to the old address
    expect(await saved()).toBe("on the old server")

    for (const id of [list, editor]) await changeTab(id, { status: "error" })
    await until(useWorkspace, ({ tabs }) => [list, editor].every((id) => tabs[id]!.status === "error"))
    const closed = openQuestion({ id: "delete", place: `${list}-remote`, show: () => null })
    const edited = () => useEdited.getState()[editor]!
    useEdited.setState({ [editor]: { ...edited(), trouble: { what: "failed", why: "Connection refused" } } })
    await (which === "editor" ? connect(editor) : connectFiles(list))
    await until(useWorkspace, ({ tabs }) => [list, editor].every((id) => tabs[id]!.status === "connected"))
    await closed // it was about the old server's files
    expect(edited().trouble?.what).not.toBe("failed")
    type("on the new server")
    await saveAnd(false)
    expect(await saved()).toBe("on the old server")
    await saveAnd(true)
    expect(await saved()).toBe("on the new server")
    type("without a question")
    await save(editor)
    expect(await saved()).toBe("without a question")
    stop()
  },
)
