import { afterEach, expect, test, vi } from "vitest"

import "../../../stand-in/backend"
import { refusal } from "../../../stand-in/part"
import { writeEntries } from "../entries"
import { backUp, followBackups, useBackups } from "./daily"

const day = 86_400_000
const hour = 3_600_000
afterEach(() => void vi.useRealTimers())

test("the vault is backed up daily, even after the computer slept or a backup failed", async () => {
  vi.useFakeTimers({ now: new Date(2000, 0, 4, 23, 30) })
  let runs = 0
  let fails = false
  const { invoke } = window.__VOSTEL__
  window.__VOSTEL__.invoke = (command, args) => {
    if (command !== "vault_backup_auto_run") return invoke(command, args)
    ++runs
    return fails ? Promise.reject("The folder is away") : invoke(command, args)
  }
  const stop = followBackups("me")
  const after = async (time: number) => {
    await vi.advanceTimersByTimeAsync(time)
    return runs
  }

  expect(await after(hour / 4)).toBe(1) // the stand-in's last backup is from another day
  expect(await after(hour / 2)).toBe(2) // past midnight
  expect(await after(hour * 20)).toBe(2)
  vi.setSystemTime(Date.now() + 3 * day)
  fails = true
  expect(await after(hour / 2)).toBe(3)
  expect(useBackups.getState().failed).toBe("The folder is away")
  fails = false
  expect(await after(hour)).toBe(4)
  expect(useBackups.getState().failed).toBe("")
  vi.setSystemTime(Date.now() - 5 * day) // it was wrong when the vault was opened
  expect(await after(hour / 4)).toBe(5)
  stop()
  expect(await after(2 * day)).toBe(5)
})

test("a backup that fails because of an unreadable entry says which kind of entry it is", async () => {
  await writeEntries("me", [
    { kind: "keys", id: "k1", personalWorkspaceId: "me", members: { label: "Laptop" } },
  ])
  const { invoke } = window.__VOSTEL__
  const unreadable = refusal("entryUnreadable", "Entry k1 could not be read")
  window.__VOSTEL__.invoke = (command, args) =>
    command === "vault_backup_auto_run" ? Promise.reject(unreadable) : invoke(command, args)
  await expect(backUp("me")).rejects.toBe("The vault has an unreadable key. Delete it, then back up again.")
  expect(useBackups.getState().unreadable).toMatchObject([{ kind: "keys", id: "k1" }])
  window.__VOSTEL__.invoke = invoke
  await backUp("me")
  expect(useBackups.getState()).toMatchObject({ failed: "", unreadable: [] })
})
