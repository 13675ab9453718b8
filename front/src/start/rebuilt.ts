import { showMessage } from "../ui/questions"

const id = "rebuilt"

/** Skips the message below, because the user already knows. */
export const knowRebuilt = () => globalThis.sessionStorage?.setItem(id, "told")

/** Tells the user that the vaults' database was damaged, once in each run of the program. */
export async function tellRebuilt() {
  if (globalThis.sessionStorage?.getItem(id)) return
  await showMessage({
    title: "The vault database was damaged",
    state: "changed",
    text: `vostel repaired it with everything it could still read. Check that all your vaults are there, with their
      hosts, folders, keys and identities. To get missing items back, restore a backup in Settings › Backups.`,
  })
  knowRebuilt()
}
