import { expect, test, vi } from "vitest"

import { bridge } from "../../../stand-in/backend"
import { call } from "../../backend"
import { loadKeys, saveIdentity } from "./store"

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
