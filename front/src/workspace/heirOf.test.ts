import { expect, test } from "vitest"

import "../../stand-in/backend"
import { heirOf } from "./heirOf"
import { followWorkspace, openTab, show } from "./workspace"

test("a tab that closes leads back to the one that was used before", async () => {
  const stop = followWorkspace()
  const open = (title: string) => openTab({ title, tabType: "welcome", status: "connected", metadata: {} })
  const [list, , other] = [await open("files"), await open("logs"), await open("shop")]
  await show(list)
  const editor = await open("config")
  expect(heirOf(editor)).toBe(list)
  expect(heirOf(editor, new Set([list]))).toBe(other)
  expect(heirOf(other)).toBe(editor) // which stays
  stop()
})
