import { expect, test, vi } from "vitest"

import { bridge } from "../../stand-in/backend"
import { pagePanel } from "./pagePanel"
import { decline, useQuestions } from "./questions"

test("the back end knows what would be lost with the pages’ panels, until it’s saved or discarded", () => {
  const invoke = vi.spyOn(bridge, "invoke")
  const [keys, agents] = ["Keys", "AI agents"].map((page) => pagePanel<string>(page))
  const once = "The access key for Laptop won’t be shown again."
  keys!.show("a new key")
  keys!.use.getState().input.change()
  const changes = "Your unsaved changes on the Keys page will be lost."
  expect(invoke).toHaveBeenLastCalledWith("window.note_input", { loss: changes })
  agents!.show("an access key", { title: "Hide access key?", text: once, yes: "Hide" })
  expect(invoke).toHaveBeenLastCalledWith("window.note_input", { loss: `${changes} ${once}` })
  for (const panel of [keys, agents]) panel!.use.getState().close()
  expect(invoke).toHaveBeenLastCalledWith("window.note_input", { loss: "" })
})

test("a panel whose content would be lost stays if the user cancels", async () => {
  const panel = pagePanel<string>("AI agents")
  panel.show("an access key", { title: "Hide access key?", yes: "Hide" })
  const opening = panel.open("another one")
  decline("Hide access key?")
  expect(await opening).toBe(false)
  expect(panel.use.getState().shown).toBe("an access key")
})

test("the question about unsaved changes closes once they are saved", () => {
  const { input, close } = pagePanel<string>("Keys").use.getState()
  input.change()
  void input.mayClose()
  expect(useQuestions.getState().questions).toHaveLength(1)
  close()
  expect(useQuestions.getState().questions).toHaveLength(0)
})

test("a panel that has saved its fields doesn’t close the next one", () => {
  const panel = pagePanel<string>("Keys")
  panel.show("a key")
  const { close } = panel.use.getState()
  panel.show("another key")
  close()
  expect(panel.use.getState().shown).toBe("another key")
})
