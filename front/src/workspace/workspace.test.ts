import { afterEach, expect, test } from "vitest"

import type { PaneNode, SessionTab, TabType } from "../backend"
import { openQuestion, useQuestions } from "../ui/questions"
import { canJoin, storeByPane, useWorkspace } from "./workspace"

const empty = useWorkspace.getState()
afterEach(() => useWorkspace.setState(empty, true))

test("a tab can join another one only if the back end would accept all its panes", () => {
  const tab = (id: string, type: TabType, root?: PaneNode) =>
    ({ id, type, panes: root ? { root } : null }) as SessionTab
  const leaf = (tabId: string): PaneNode => ({ kind: "leaf", tabId })
  const ids = [...Array(15).keys()].map(String)
  const row = ids.reduce<PaneNode>(
    (first, id) => ({ kind: "split", id, orientation: "row", ratio: 0.5, first, second: leaf(id) }),
    leaf("full"),
  )
  const all = [
    tab("terminal", "ssh"),
    tab("files", "sftp"),
    tab("editor", "file-editor"),
    tab("full", "ssh", row),
    ...ids.map((id) => tab(id, "ssh")),
  ]
  const tabs = Object.fromEntries(all.map((tab) => [tab.id, tab]))
  useWorkspace.setState({ tabs })
  const joins = (id: string, other: string) => canJoin(tabs[id]!, tabs[other]!)
  expect(joins("terminal", "files")).toBe(true)
  expect(joins("editor", "terminal")).toBe(false)
  expect(joins("terminal", "editor")).toBe(false)
  expect(joins("terminal", "full")).toBe(false)
})

test("what belongs to a pane closes when the pane moves to another window, and nothing else does", async () => {
  const store = storeByPane<string>()
  const tabs = Object.fromEntries(["a", "b"].map((id) => [id, { id, panes: null } as SessionTab]))
  const window = {
    id: null,
    label: "main",
    activeTabId: null,
    createdAt: 0,
    windowType: "connection",
  } as const
  const show = (...tabIds: string[]) =>
    useWorkspace.setState({ tabs, windows: { main: { ...window, tabIds } } })
  show("a", "b")
  store.setState({ a: "of a", b: "of b" })
  const places = ["a", "a-remote", "b", "page"]
  const [closed] = places.map((place) => openQuestion({ id: place, place, show: () => null }))
  show("b")
  await closed
  expect(useQuestions.getState().questions.map(({ place }) => place)).toEqual(["b", "page"])
  expect(store.getState()).toEqual({ b: "of b" })
})
