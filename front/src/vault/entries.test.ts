import { afterEach, expect, test, vi } from "vitest"

import { bridge } from "../../stand-in/backend"
import { saveHost } from "./hosts/saveHosts"
import { loadHosts, useHosts } from "./hosts/store"
import { loadKeys, saveIdentity, useKeys } from "./keys/store"

afterEach(() => void vi.restoreAllMocks())

const host = { name: "web", host: "web", port: 22, username: "me", authType: "none", folderId: null } as const

test.each([
  [
    "hosts",
    () => loadHosts("me"),
    () => saveHost(null, { ...host, jumpHostIds: [], tags: [] }),
    () => useHosts.getState().hosts,
  ],
  [
    "identities",
    () => loadKeys("me"),
    () => saveIdentity(null, { label: "Me", username: "me" }),
    () => useKeys.getState().identities,
  ],
] as const)("%s that are saved while the list is being loaded are in it", async (_, load, save, list) => {
  await load()
  const { invoke } = bridge
  let saved!: () => void
  const saving = new Promise<void>((resolve) => (saved = resolve))
  vi.spyOn(bridge, "invoke").mockImplementation(async (command, args) => {
    const result = await invoke(command, args)
    if (command === "cache_execute_sql") await saving // the answer is from before
    return result
  })
  const loading = load()
  const id = await save()
  saved()
  await loading
  expect([...list().keys()]).toContain(id)
})
