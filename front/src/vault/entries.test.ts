import { afterEach, expect, test, vi } from "vitest"

import { bridge } from "../../stand-in/backend"
import { inTurn } from "./entries"
import { saveHost } from "./hosts/saveHosts"
import { loadHosts, useHosts } from "./hosts/store"
import { loadKeys, saveIdentity, useKeys } from "./keys/store"

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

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

test("a change waits for one that hangs, but not forever, and never overtakes it", async () => {
  vi.useFakeTimers()
  let end!: () => void
  const hanging = inTurn(() => new Promise<void>((resolve) => (end = resolve)))
  const change = vi.fn(async () => {})
  const refused = expect(inTurn(change)).rejects.toContain("hasn’t been saved yet")
  await vi.advanceTimersByTimeAsync(60_000)
  await refused
  end()
  await hanging
  expect(change).not.toHaveBeenCalled()
  await inTurn(change)
  expect(change).toHaveBeenCalledOnce()
})
