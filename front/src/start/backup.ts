import { create } from "zustand"

import { call } from "../backend"

export const backupFiles = [{ name: "vostel backups", extensions: ["vostel-vault"] }]

/** Asks for a backup file. Returns its path, or null if the user cancels. */
export async function chooseBackup(defaultPath = ""): Promise<string | null> {
  // Its ending may have been left out when it was saved.
  const filters = [...backupFiles, { name: "All files", extensions: ["*"] }]
  const options = { title: "Choose backup", defaultPath, filters }
  const path = await call("dialog.open", { options })
  return typeof path === "string" ? path : null
}

/** The path of the backup that the new vault is created for. Home opens it. */
export const useFirstBackup = create<{ path: string | null }>(() => ({ path: null }))
