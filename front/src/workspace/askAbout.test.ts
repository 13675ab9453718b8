import { expect, test } from "vitest"

import "../../stand-in/backend"
import type { SessionTab } from "../backend"
import { useQuestions } from "../ui/questions"
import { askAbout } from "./askAbout"
import { useWorkspace } from "./workspace"

test("a question closes with the pane that it's about, and counts as declined", async () => {
  const [a, b] = [{ id: "a" }, { id: "b" }] as SessionTab[]
  useWorkspace.setState({ tabs: { a: a!, b: b! } })
  const sure = askAbout(["a"], { title: "Close a?", yes: "Close" })
  useWorkspace.setState({ tabs: { a: a! } })
  expect(useQuestions.getState().questions).toHaveLength(1)
  useWorkspace.setState({ tabs: {} })
  expect(useQuestions.getState().questions).toEqual([])
  expect(await sure).toBe(false)
})
