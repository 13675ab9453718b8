import { expect, test, vi } from "vitest"

import { bridge } from "../../stand-in/backend"
import { ask } from "../ui/questions"
import { until } from "../ui/stores"
import { followWorkspace, openTab, useWorkspace } from "../workspace/workspace"
import { lockVault } from "./lockVault"

const file = vi.hoisted(() => ({ isSaved: false, isSaving: true }))
vi.mock("../ui/questions", async (original) => ({ ...(await original<object>()), ask: vi.fn() }))
vi.mock("../ui/theme", () => ({}))
vi.mock("../sessions/kinds", () => ({
  kinds: {
    "file-editor": {
      loss: () => (file.isSaved ? undefined : "Your unsaved changes will be lost."),
      savingNow: () =>
        file.isSaving
          ? new Promise((resolve) => setTimeout(() => resolve((file.isSaved = true))))
          : undefined,
    },
  },
}))

test("a file that is being saved when the user locks the vault doesn't count as unsaved", async () => {
  const stop = followWorkspace()
  const id = await openTab({ title: "motd", tabType: "file-editor", status: "connected", metadata: {} })
  await until(useWorkspace, ({ tabs }) => id in tabs)
  const invoke = vi.spyOn(bridge, "invoke")
  lockVault()
  await vi.waitFor(() => expect(invoke).toHaveBeenCalledWith("km_logout", undefined))
  stop()
})

test("locking asks again about text that was typed in another window while the question was open", async () => {
  const stop = followWorkspace()
  const host = { hostId: "web", status: "connected" } as const
  const id = await openTab({ title: "motd", tabType: "file-editor", metadata: {}, ...host })
  await until(useWorkspace, ({ tabs }) => id in tabs)
  Object.assign(file, { isSaved: true, isSaving: false })
  vi.mocked(ask).mockImplementationOnce(async () => !(file.isSaved = false))
  vi.mocked(ask).mockImplementationOnce(async () => false)
  const invoke = vi.spyOn(bridge, "invoke").mockClear()
  await lockVault()
  const texts = vi.mocked(ask).mock.calls.map(([{ text }]) => text)
  expect(texts).toEqual(["1 session will be closed.", expect.stringContaining("unsaved changes")])
  expect(invoke).not.toHaveBeenCalledWith("km_logout", undefined)
  stop()
})
