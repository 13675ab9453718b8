import { create } from "zustand"

import { type LocalVault, call, kindOf, thisWindow } from "../backend"
import { plain } from "../ui/text"
import { ask, showMessage } from "../ui/questions"
import { knowRebuilt, tellRebuilt } from "./rebuilt"

/** The step that the user is at on the way to an open vault. */
export type Stage =
  | { at: "starting" }
  | { at: "create" }
  | { at: "words"; words: string; userId: string }
  | { at: "choose" }
  | { at: "unlock"; userId: string }
  | { at: "recover"; userId: string }
  | { at: "remove"; userId: string }
  | { at: "open"; userId: string }
  | { at: "keyless" }
  | { at: "broken"; reason: string }

interface VaultState {
  stage: Stage
  vaults: LocalVault[]
}

export const useVault = create<VaultState>(() => ({ stage: { at: "starting" }, vaults: [] }))

export const go = (stage: Stage) => useVault.setState({ stage })

export const useVaultOf = (userId: string) =>
  useVault(({ vaults }) => vaults.find((vault) => vault.userId === userId))

/** The open vault. */
export function vaultNow(): LocalVault | undefined {
  const { stage, vaults } = useVault.getState()
  return stage.at === "open" ? vaults.find((vault) => vault.userId === stage.userId) : undefined
}

export const vaultName = ({ displayName }: LocalVault) => plain(displayName ?? "Vault")

/** Shows the vault that is already open, as after a reload. Otherwise opens the vault that was open last, or shows the
 *  form that unlocks it if the user has locked it or it can't open automatically. */
export async function start() {
  let rebuilt = false
  try {
    const status = await call("cache_init_device")
    if (status === '"degraded"') throw "The vaults on this computer couldn’t be read."
    rebuilt = status === '"recovered_from_reset"' && thisWindow.isMain
    const vaults = await refreshVaults()
    const open = (await call("km_is_logged_in")) && (await call("km_get_user_id").catch(() => null))
    if (open) return go({ at: "open", userId: open })
    if (!thisWindow.isMain) return // only the main window opens vaults

    const { activeUserId } = await call("cache_get_local_startup_state")
    const last = vaults.find((vault) => vault.userId === activeUserId) ?? vaults[0]
    if (!last) return go({ at: "create" })
    const locked = { at: "unlock", userId: last.userId } as const
    if (thisWindow.locked) return go(locked)
    if (!last.hasPassword) return await unlock(last.userId)
    // If it can't open automatically, for whatever reason, the password still opens it.
    const restored = await call("km_local_vault_restore_session", { userId: last.userId }).catch(() => null)
    go(restored?.success ? { at: "open", userId: last.userId } : locked)
  } catch (reason) {
    go(kindOf(reason) === "vaultKeyLost" ? { at: "keyless" } : { at: "broken", reason: String(reason) })
  } finally {
    if (rebuilt) tellRebuilt()
  }
}

/** Starts over without the vaults whose key is lost, if the user agrees. */
export async function startOver() {
  const sure = await ask({
    title: "Start over without your vaults?",
    text: "You can then get your hosts, keys and passwords back only from a backup.",
    yes: "Start over",
  })
  if (!sure) return
  await call("cache.start_over")
  knowRebuilt()
  await start()
}

export async function refreshVaults(): Promise<LocalVault[]> {
  const vaults = await call("local_vault_list")
  useVault.setState({ vaults })
  return vaults
}

const noRoom = "You’ve reached the maximum number of vaults on this computer. Delete one to create another."

export async function createVault(displayName: string, password: string) {
  const created = await call("km_local_vault_create", { input: { displayName, password } }).catch(
    (reason) => {
      throw kindOf(reason) === "tooManyVaults" ? noRoom : reason
    },
  )
  await refreshVaults()
  go({ at: "words", words: created.recoveryKeyMnemonic, userId: created.userId })
}

/** Tells the back end whether the user has saved the recovery key that is shown. Until then it can be shown again, and
 *  quitting asks first. */
export const answerRecoveryKey = (userId: string, isSaved: boolean) =>
  call(isSaved ? "km_local_vault_confirm_recovery" : "vault.forget_recovery_key", { userId })

/** Opens a new vault after its recovery key was shown. */
export async function enterNewVault(userId: string, isKeySaved: boolean) {
  await answerRecoveryKey(userId, isKeySaved)
  await enter(userId)
}

export async function unlock(userId: string, password?: string) {
  await call("km_local_vault_unlock", { input: { userId, password } })
  await enter(userId)
}

/** Makes the error for a wrong password say which password, because the page may have other password fields. */
export const provingVault = <T>(work: Promise<T>): Promise<T> =>
  work.catch((reason) => {
    throw kindOf(reason) === "wrongPassword" ? "Wrong vault password." : reason
  })

/** People copy the words with the numbers that are shown beside them, or from a PDF, which joins letters as in "ﬁ". */
const wordsOf = (written: string) =>
  written
    .normalize("NFKC")
    .toLowerCase()
    .match(/[a-z]+/g)
    ?.join(" ") ?? ""

export async function recover(userId: string, written: string, newPassword: string) {
  const words = wordsOf(written)
  const unknown = await call("km.find_unknown_recovery_word", { words })
  if (unknown) throw `“${unknown}” isn’t a word of any recovery key. Check its spelling.`
  const count = words ? words.split(" ").length : 0
  if (count !== 24) throw `A recovery key has 24 words. You entered ${count}.`
  if (!(await call("km.is_recovery_key", { words }))) throw "A word is wrong or in the wrong place."
  await call("km_local_vault_recover", { input: { userId, recoveryKeyMnemonic: words, newPassword } })
  await enter(userId)
}

async function enter(userId: string) {
  await call("cache_set_active_user_verified", { userId }).catch(async (reason) => {
    // Only the next start needs this. A full disk must not keep users out of their vaults.
    if (!(await call("km_is_logged_in"))) throw reason
  })
  await refreshVaults()
  go({ at: "open", userId })
}

export async function lock() {
  const vault = vaultNow()
  await call("km_logout")
  if (vault) go({ at: "unlock", userId: vault.userId })
}

/** Deletes a vault and everything in it from this computer. Rejects if a password is given and isn't the vault's. */
export async function removeVault(userId: string, password?: string) {
  if (password !== undefined) await provingVault(call("vault.check_password", { userId, password }))
  const { activeUserId, tampered } = await call("cache_get_local_startup_state")
  // The back end refuses to delete the vault used last, and any vault while it can't tell which that is.
  if (tampered || activeUserId === userId) await call("cache_clear_active_user")
  const left = await call("accounts_remove", { userId }).then(() => null, String)
  const vaults = await refreshVaults()
  if (left && vaults.some((vault) => vault.userId === userId)) throw left
  go(vaults.length ? { at: "choose" } : { at: "create" })
  if (left) showMessage({ title: "The vault was deleted, but not everything that belongs to it", text: left })
}
