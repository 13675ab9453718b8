import { expect, onTestFinished, test, vi } from "vitest"

import "../../stand-in/backend"
import { refusal } from "../../stand-in/part"
import { call } from "../backend"
import { useQuestions } from "../ui/questions"
import {
  createVault,
  enterNewVault,
  go,
  lock,
  recover,
  removeVault,
  start,
  unlock,
  useVault,
  vaultNow,
} from "./store"

const stage = () => useVault.getState().stage

/** Replaces the responses of some commands for one test. */
function answer(commands: Record<string, (args: any) => unknown>) {
  const { invoke } = window.__VOSTEL__
  onTestFinished(() => void (window.__VOSTEL__.invoke = invoke))
  window.__VOSTEL__.invoke = async (command, args) =>
    command in commands ? commands[command]!(args) : invoke(command, args)
}

test("a new vault can be locked, unlocked with its password, and is still open after a reload", async () => {
  await start()
  expect(stage()).toEqual({ at: "create" })

  await expect(createVault("Work", "short")).rejects.toContain("at least 8 characters")
  await createVault("Work", "correct horse")
  const shown = stage()
  if (shown.at !== "words") throw new Error(`unexpected stage ${shown.at}`)
  expect(shown.words.split(" ")).toHaveLength(24)

  await enterNewVault(shown.userId, true)
  expect(vaultNow()).toMatchObject({ displayName: "Work", recoveryConfirmed: true })

  await lock()
  expect(stage()).toEqual({ at: "unlock", userId: shown.userId })
  await expect(unlock(shown.userId, "wrong")).rejects.toMatchObject({ kind: "wrongPassword" })
  expect(vaultNow()).toBeUndefined()
  await unlock(shown.userId, "correct horse")
  expect(vaultNow()?.displayName).toBe("Work")

  await start() // as after a reload
  expect(stage()).toEqual({ at: "open", userId: shown.userId })
})

test("the recovery key of a new vault isn't shown again if the user wants to save it later", async () => {
  await lock()
  const forget = vi.fn()
  answer({ "vault.forget_recovery_key": forget })
  await createVault("Lab", "correct horse")
  const shown = stage()
  if (shown.at !== "words") throw new Error(`unexpected stage ${shown.at}`)
  await enterNewVault(shown.userId, false)
  expect(forget).toHaveBeenCalledOnce()
})

test("a recovery key may have numbers, and letters that a PDF has joined", async () => {
  const read = vi.fn(() => "finger")
  answer({ "km.find_unknown_recovery_word": read })
  await expect(recover("me", "1. ﬁnger\n2. Office", "correct horse")).rejects.toContain("finger")
  expect(read).toHaveBeenCalledWith({ words: "finger office" })
})

test("a recovery key with a missing or misplaced word is told from one of another vault", async () => {
  answer({ "km.find_unknown_recovery_word": () => null, "km.is_recovery_key": () => false })
  await expect(recover("me", "zoo ".repeat(23), "correct horse")).rejects.toContain("You entered 23")
  await expect(recover("me", "zoo ".repeat(24), "correct horse")).rejects.toContain("in the wrong place")
})

test("a vault asks for its password when the key that opens it automatically is lost", async () => {
  await lock()
  answer({ km_local_vault_restore_session: () => Promise.reject("SEK not found in keychain") })
  await start()
  expect(stage()).toMatchObject({ at: "unlock" })
})

test("a vault opens even if the disk is full, and errors name the full disk", async () => {
  const [vault] = useVault.getState().vaults
  await lock()
  answer({
    cache_set_active_user_verified: () => Promise.reject(refusal("diskFull", "Cache operation failed.")),
  })
  await unlock(vault!.userId, "correct horse")
  expect(stage()).toEqual({ at: "open", userId: vault!.userId })
  const { userId } = vault!
  expect(String(await call("cache_set_active_user_verified", { userId }).catch((reason) => reason))).toBe(
    "The disk is full.",
  )
})

test("a lost database key is reported, not taken for a computer without vaults", async () => {
  await lock()
  const lost = "Your desktop's keyring does not have the key to your vaults."
  answer({ cache_init_device: () => Promise.reject(refusal("vaultKeyLost", lost)) })
  await start()
  expect(stage()).toEqual({ at: "keyless" })
})

test("a vault can be deleted when the last used one is unknown, and data that remains is reported", async () => {
  const [vault] = useVault.getState().vaults
  go({ at: "remove", userId: vault!.userId })
  let cleared = false
  answer({
    cache_get_local_startup_state: () => ({ activeUserId: null, tampered: true, localAccounts: [] }),
    cache_clear_active_user: () => void (cleared = true),
    km_local_vault_change_password: () => null,
    accounts_remove: () =>
      Promise.reject("Your desktop's keyring is locked, not running or has denied access."),
    local_vault_list: () => [],
  })
  await removeVault(vault!.userId, "correct horse")
  expect(cleared).toBe(true)
  expect(stage()).toEqual({ at: "create" })
  expect(useQuestions.getState().questions).toHaveLength(1)
})
