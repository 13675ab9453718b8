import { expect, test, vi } from "vitest"

import { bridge } from "../../stand-in/backend"
import { call } from "../backend"
import { ask } from "../ui/questions"
import { until } from "../ui/stores"
import { followWorkspace, openTab, useWorkspace } from "../workspace/workspace"
import { lockVault } from "./lockVault"

const saving = vi.hoisted(() => vi.fn<() => Promise<unknown> | undefined>())
vi.mock("../ui/questions", async (original) => ({ ...(await original<object>()), ask: vi.fn() }))
vi.mock("../ui/theme", () => ({}))
vi.mock("../sessions/kinds", () => ({ kinds: { "file-editor": { savingNow: saving } } }))

const change = (tabId: string, ...pieces: string[]) => call("session_keep_unsaved", { tabId, pieces })

test("a file that is being saved when the user locks the vault doesn't count as unsaved", async () => {
  const stop = followWorkspace()
  const id = await openTab({ title: "motd", tabType: "file-editor", status: "connected", metadata: {} })
  await until(useWorkspace, ({ tabs }) => id in tabs)
  await change(id, "typed")
  saving.mockImplementationOnce(() => change(id))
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
  vi.mocked(ask).mockImplementationOnce(async () => {
    await change(id, "typed")
    await until(useWorkspace, ({ tabs }) => tabs[id]!.unsaved)
    return true
  })
  vi.mocked(ask).mockImplementationOnce(async () => false)
  const invoke = vi.spyOn(bridge, "invoke").mockClear()
  await lockVault()
  const texts = vi.mocked(ask).mock.calls.map(([{ text }]) => text)
  expect(texts).toEqual(["1 session will be closed.", expect.stringContaining("unsaved changes")])
  expect(invoke).not.toHaveBeenCalledWith("km_logout", undefined)
  stop()
})
