import { expect, test, vi } from "vitest"

import { bridge } from "../../stand-in/backend"
import { until } from "../ui/stores"
import { followWorkspace, openTab, useWorkspace } from "../workspace/workspace"
import { lockVault } from "./lockVault"

const file = vi.hoisted(() => ({ isSaved: false }))
vi.mock("../ui/theme", () => ({}))
vi.mock("../sessions/kinds", () => ({
  kinds: {
    "file-editor": {
      loss: () => (file.isSaved ? undefined : "Your unsaved changes will be lost."),
      savingNow: () => new Promise((resolve) => setTimeout(() => resolve((file.isSaved = true)))),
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
