import { afterEach, expect, test, vi } from "vitest"

import { bridge } from "../../../stand-in/backend"
import { call } from "../../backend"
import { blankKey, makeKey } from "./newKey"
import { giveIdentityPassword, loadKeys, saveIdentity } from "./store"

afterEach(() => void vi.restoreAllMocks())

test("an identity that couldn't be saved isn't used", async () => {
  await loadKeys("me")
  const id = await saveIdentity(null, { label: "mira", username: "mira" })
  const answer = bridge.invoke
  const unloaded = vi.fn()
  vi.spyOn(bridge, "invoke").mockImplementation(async (command, args) => {
    if (command === "cache_execute_sql_batch" && JSON.stringify(args).includes("INSERT")) throw "Disk full."
    if (command === "vm_unload_entry") unloaded(args)
    return answer(command, args)
  })
  await expect(saveIdentity(id, { label: "mira", username: "otto" })).rejects.toBe("Disk full.")
  const { metadata } = await call("vm_get_entry_data", { entryId: id, includeSensitive: false })
  expect(metadata.username).toBe("mira")

  await expect(saveIdentity(null, { label: "new", username: "new" })).rejects.toBe("Disk full.")
  expect(unloaded).toHaveBeenCalledOnce()
})

test("loading the identities again doesn't undo a change that is under way", async () => {
  await loadKeys("me")
  const id = await saveIdentity(null, { label: "mira", username: "mira" })
  const answer = bridge.invoke
  const wait = (time: number) => new Promise((resolve) => setTimeout(resolve, time))
  let isOpen = true // the back end closes an entry to change it
  let loading: Promise<void> | undefined
  vi.spyOn(bridge, "invoke").mockImplementation(async (command, args) => {
    if (command === "vm_get_entry_data" && !isOpen) throw "Entry not found"
    if (command === "vm_update_entry") {
      isOpen = false
      loading = loadKeys("me")
      await wait(20)
    }
    if (command === "vm_load_identity_entries") await wait(40)
    if (command === "vm_load_identity_entry") isOpen = true
    return answer(command, args)
  })
  await giveIdentityPassword(id, "secret", false)
  await loading
  const { metadata } = await call("vm_get_entry_data", { entryId: id, includeSensitive: false })
  expect(metadata.hasPassword).toBe(true)
})

test("a new key isn't added to a vault that was opened while it was generated", async () => {
  await loadKeys("me")
  const answer = bridge.invoke
  vi.spyOn(bridge, "invoke").mockImplementation(async (command, args: any) => {
    if (command === "ssh_generate_keypair") await loadKeys("other")
    if (command === "km_create_vault_entry") throw args.expectedUserId
    return answer(command, args)
  })
  await expect(makeKey({ ...blankKey, source: "rsa" })).rejects.toBe("me")
})
