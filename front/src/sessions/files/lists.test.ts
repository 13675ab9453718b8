import { expect, test, vi } from "vitest"

import "../../../stand-in/backend"
import type { LocalVault } from "../../backend"
import { useVault } from "../../start/store"
import { listsOf } from "./lists"

test("files of this computer open in the folder that was shown last in the same vault", async () => {
  const opened = async (vault: string) => {
    useVault.setState({ stage: { at: "open", userId: vault }, vaults: [{ userId: vault } as LocalVault] })
    const { local } = listsOf(crypto.randomUUID())
    await vi.waitUntil(() => local.now.path)
    return local
  }
  const folder = "/home/mira/projects/shop/dist"
  expect(await (await opened("customer 1")).go(folder)).toBe(true)
  expect((await opened("customer 1")).now.path).toBe(folder)
  expect((await opened("customer 2")).now.path).toBe("/home/mira")
})
