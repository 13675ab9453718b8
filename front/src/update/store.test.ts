import { expect, test, vi, afterEach } from "vitest"

import { bridge } from "../../stand-in/backend"
import { call } from "../backend"
import { check, followReleases, hasFailedHere, install, losses, pageWorks, ready, useUpdates } from "./store"

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const file = "update-state.local.json"
const kept = () => call("store.get", { file, key: "updateState" })

test("the first start of a release records it, and keeps what a rollback needs", async () => {
  const pendingUpdate = { targetVersion: "1.4.0", installScheduled: true }
  const installedHistory = ["1.3.0", "1.2.0", "1.1.0"].map((version) => ({ version, installedAt: 1 }))
  const updateState = { pendingUpdate, currentVersion: "1.3.0", installedHistory, testerId: "t1" }
  await call("store.set", { file, values: { updateState } })
  await pageWorks()
  expect(await kept()).toMatchObject({
    ...{ pendingUpdate, currentVersion: "1.4.0", testerId: "t1", activeChannel: "stable" },
    installedHistory: [{ version: "1.4.0" }, { version: "1.3.0" }, { version: "1.2.0" }],
  })
  expect(ready(useUpdates.getState())).toBe(null)

  await check()
  expect(ready(useUpdates.getState())).toMatchObject({ targetVersion: "1.4.1", installScheduled: false })
  expect(await kept()).toMatchObject({ testerId: "t1", pendingUpdate: { targetVersion: "1.4.1" } })
})

test("an installed update asks once before it restarts, about what runs then", async () => {
  const { invoke } = bridge
  const calls: string[] = []
  let agrees = false
  vi.spyOn(bridge, "invoke").mockImplementation(async (command, args) => {
    if (command.startsWith("store.")) return invoke(command, args)
    expect(useUpdates.getState().doing).not.toBe("") // otherwise a check could replace the update in the meantime
    calls.push(command)
    return command === "update.confirm_restart" && agrees
  })
  await install()
  expect(calls).toEqual(["update_install_downloaded", "update.confirm_restart"])
  expect(await kept()).toMatchObject({ pendingUpdate: { installScheduled: true } }) // the next start may go back from it
  agrees = true
  await install()
  expect(calls.slice(2)).toEqual(["update.confirm_restart", "process.restart"]) // it's already installed
})

test("updates are checked for daily, and a withdrawn release is no longer offered", async () => {
  vi.useFakeTimers()
  const answer = bridge.invoke
  const service = vi.fn(() => ({ status: 204, headers: {}, body: "" }))
  vi.spyOn(bridge, "invoke").mockImplementation(async (command, args) =>
    command === "cloud_fetch" ? service() : answer(command, args),
  )
  expect(ready(useUpdates.getState())).not.toBe(null)
  const stop = followReleases()
  await vi.advanceTimersByTimeAsync(90_000)
  expect(service).not.toHaveBeenCalled() // going back from this release may still need the last update
  await vi.advanceTimersByTimeAsync(60_000)
  expect(ready(useUpdates.getState())).toBe(null)
  expect((await kept()) as object).toMatchObject({ pendingUpdate: null })
  expect(service).toHaveBeenCalledTimes(1)

  service.mockReturnValue({ status: 500, headers: {}, body: "" })
  await vi.advanceTimersByTimeAsync(24 * 3_600_000)
  expect(service).toHaveBeenCalledTimes(2)
  expect(useUpdates.getState().failed).toContain("500")

  vi.setSystemTime(Date.now() - 10 * 24 * 3_600_000)
  await vi.advanceTimersByTimeAsync(25 * 3_600_000)
  expect(service.mock.calls.length).toBeGreaterThan(2)

  service.mockReturnValue({ status: 200, headers: {}, body: "<!doctype html>" })
  await expect(check()).rejects.toBe("The update server’s response couldn’t be read.")
  stop()
})

test("a release that was rolled back counts as failed on this computer", () => {
  const state = useUpdates.getState().state!
  const [installed] = state.installedHistory
  const installedHistory = [{ ...installed!, rolledBackFromVersion: "1.4.1" }]
  const updates = { ...useUpdates.getState(), state: { ...state, installedHistory } }
  expect(hasFailedHere(updates, "1.4.1")).toBe(true)
  expect(hasFailedHere(updates, "1.4.2")).toBe(false)
})

test("the text about a restart names everything that it interrupts", () => {
  const nothing = {
    activeSshSessions: 0,
    activeSftpSessions: 0,
    activeSftpJobs: 0,
    activeSftpWatchers: 0,
    activeTunnels: 0,
  }
  expect(losses(nothing)).toBe("Nothing is running.")
  expect(losses({ ...nothing, activeTunnels: 1 })).toBe("Restarting will interrupt 1 port forward.")
  expect(losses({ ...nothing, activeSshSessions: 2, activeTunnels: 3, activeSftpJobs: 1 })).toBe(
    "Restarting will interrupt 2 terminals, 3 port forwards and 1 transfer.",
  )
})
