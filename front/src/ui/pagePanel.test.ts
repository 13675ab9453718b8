import { expect, test, vi } from "vitest"

import { bridge } from "../../stand-in/backend"
import { lossOfPanels, pagePanel } from "./pagePanel"

test("the back end knows on which pages input would be lost, until it’s saved or discarded", () => {
  const invoke = vi.spyOn(bridge, "invoke")
  const panels = ["Hosts", "Keys"].map((page) => pagePanel<string>(page))
  const change = (index: number) => (panels[index]!.use.getState().input.isChanged = true)
  panels[1]!.show("a new key")
  change(1)
  expect(lossOfPanels()).toBe("Your unsaved changes on the Keys page will be lost.")
  change(0)
  const loss = "Your unsaved changes on the Hosts and Keys pages will be lost."
  expect(invoke).toHaveBeenLastCalledWith("window.note_input", { loss })
  panels.forEach(({ use }) => use.getState().close())
  expect(invoke).toHaveBeenLastCalledWith("window.note_input", { loss: "" })
})

test("a panel that has saved its fields doesn’t close the next one", () => {
  const panel = pagePanel<string>("Keys")
  panel.show("a key")
  const { close } = panel.use.getState()
  panel.show("another key")
  close()
  expect(panel.use.getState().shown).toBe("another key")
})
