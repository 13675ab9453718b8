import { expect, test } from "vitest"

import type { PaneNode, SessionTab, TabType } from "../backend"
import { canJoin, useWorkspace } from "./workspace"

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
