import { expect, test } from "vitest"

import "../../stand-in/backend"
import type { SessionWindow } from "../backend"
import { clearBells, ring, useBells } from "./bells"
import { useWorkspace } from "./workspace"

test("a bell marks a tab only while it isn't shown", () => {
  const main = { tabIds: ["a", "b"], activeTabId: "a" } as unknown as SessionWindow
  useWorkspace.setState({ windows: { main } })
  ring("a")
  ring("b")
  ring("b")
  expect(useBells.getState().rung).toEqual(["b"])
  clearBells(["b"])
  expect(useBells.getState().rung).toEqual([])
})
