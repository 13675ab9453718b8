import { afterEach, expect, test, vi } from "vitest"

import { bridge } from "../../../stand-in/backend"
import { blankKey, makeKey } from "./newKey"
import { giveIdentityPassword, loadKeys, saveIdentity, useKeys } from "./store"

afterEach(() => void vi.restoreAllMocks())

test("loading the identities again doesn't undo a change that is under way", async () => {
  await loadKeys("me")
  const id = await saveIdentity(null, { label: "mira", username: "mira" })
  const answer = bridge.invoke
  let loading: Promise<void> | undefined
  vi.spyOn(bridge, "invoke").mockImplementation(async (command, args) => {
    if (command === "vault.write_entries") loading = loadKeys("me")
    const result = await answer(command, args)
    if (command === "vm_get_entry_data") await new Promise((resolve) => setTimeout(resolve, 20))
    return result
  })
  await giveIdentityPassword(id, "secret", false)
  await loading
  expect(useKeys.getState().identities.get(id)!.hasPassword).toBe(true)
})

test("a new key isn't added to a vault that was opened while it was generated", async () => {
  await loadKeys("me")
  const answer = bridge.invoke
  vi.spyOn(bridge, "invoke").mockImplementation(async (command, args: any) => {
    if (command === "ssh_generate_keypair") await loadKeys("other")
    if (command === "vault.write_entries") throw args.userId
    return answer(command, args)
  })
  await expect(makeKey({ ...blankKey, source: "rsa" })).rejects.toBe("me")
})
