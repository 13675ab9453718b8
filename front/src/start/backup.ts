import { create } from "zustand"

import { call } from "../backend"

export const backupFiles = [{ name: "vostel backups", extensions: ["vostel-vault"] }]

/** Asks for a backup file. Returns its path, or null if the user cancels. */
export async function chooseBackup(defaultPath = ""): Promise<string | null> {
  const options = { title: "Choose backup", defaultPath, filters: backupFiles }
  const path = await call("dialog.open", { options })
  return typeof path === "string" ? path : null
}

/** The path of the backup that the new vault is created for. Home opens it. */
export const useFirstBackup = create<{ path: string | null }>(() => ({ path: null }))
