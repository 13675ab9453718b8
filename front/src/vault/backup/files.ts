import { call } from "../../backend"

export const backupFiles = [{ name: "vostel backups", extensions: ["vostel-vault"] }]

/** Asks for a backup. Gives what home then shows of it: see `Editing`. */
export async function chooseBackup(defaultPath = "") {
  const options = { title: "Choose backup", defaultPath, filters: backupFiles }
  const path = await call("dialog.open", { options })
  return typeof path === "string" ? { kind: "backup" as const, id: path } : null
}
