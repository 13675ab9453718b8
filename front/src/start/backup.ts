import { create } from "zustand"

import { call } from "../backend"

export const backupFiles = [{ name: "vostel backups", extensions: ["vostel-vault"] }]

/** Asks for a backup and gives its path, or null when none was chosen. */
export async function chooseBackup(defaultPath = ""): Promise<string | null> {
  const options = { title: "Choose backup", defaultPath, filters: backupFiles }
  const path = await call("dialog.open", { options })
  return typeof path === "string" ? path : null
}

/** The backup that the new vault is created for, by its path. Home takes it from here. */
export const useFirstBackup = create<{ path: string | null }>(() => ({ path: null }))
