import { call } from "../backend"
import { plainName } from "../ui/paths"
import { showMessage } from "../ui/questions"

const id = "rebuilt"

/** Skips the message below, because the user already knows. */
export const knowRebuilt = () => globalThis.sessionStorage?.setItem(id, "told")

/** Tells the user that the vaults' database was damaged or couldn't be read, once in each run of the program. */
export async function tellRebuilt() {
  if (globalThis.sessionStorage?.getItem(id)) return
  const kept = await call("cache.unreadable_database").catch(() => null)
  await showMessage({
    title: kept ? "The vault database couldn’t be read" : "The vault database was damaged",
    state: "changed",
    text: kept
      ? `It may need another key than this computer has, or be damaged. vostel kept it as ${plainName(kept)}. If vaults
        are missing, get the old key back and restart vostel, or restore a backup.`
      : `vostel repaired it with everything it could still read. Check that all your vaults are there, with their
      hosts, folders, keys and identities. To get missing items back, restore a backup in Settings › Backups.`,
  })
  knowRebuilt()
}

/** Does so after a vault was read, which is when some damage is found. */
export async function tellFoundDamage() {
  if ((await call("cache_init_device")) === '"recovered_from_reset"') await tellRebuilt()
}
