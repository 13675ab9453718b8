import { useState } from "react"

import { type VaultProof, call } from "../../backend"
import { Line, Path } from "../../ui/Line"
import { Secret } from "../../ui/Form"
import { type NewPassword, NewPasswordFields, confirmedPassword } from "../../ui/NewPassword"
import { inFolder } from "../../ui/paths"
import { Panel } from "../../ui/Panel"
import { shared } from "../../ui/shared"
import { plain } from "../../ui/text"
import { backupFiles } from "../../start/backup"
import { provingVault, vaultName, vaultNow } from "../../start/store"
import { notInBackups } from "./contents"
import { backUp, loadBackups, useBackups, withContents } from "./daily"

interface PanelProps {
  userId: string
  close: () => void
}

interface Passwords {
  /** The vault's password, which the user enters to allow the backup. */
  vault: string
  /** The password that will open the backup. */
  backup: NewPassword
}

const usePasswords = () => useState<Passwords>({ vault: "", backup: { first: "", again: "" } })

const proofOf = ({ vault, backup }: Passwords) => ({
  account: { kind: "local", password: vault } satisfies VaultProof,
  password: confirmedPassword(backup),
})

interface PasswordFieldsProps {
  value: Passwords
  change: (value: Passwords) => void
}

function PasswordFields({ value, change }: PasswordFieldsProps) {
  const asks = vaultNow()?.hasPassword ?? false
  return (
    <>
      {asks && (
        <Secret
          autoFocus
          label="Vault password"
          value={value.vault}
          change={(vault) => change({ ...value, vault })}
        />
      )}
      <NewPasswordFields
        label="Backup password"
        autoFocus={!asks}
        value={value.backup}
        change={(backup) => change({ ...value, backup })}
      />
      <small>You need the backup password to restore from this backup. It can’t be recovered.</small>
      <small>{notInBackups}</small>
    </>
  )
}

/** Turns on daily backups, or changes their folder. */
export function AutomaticBackups({ userId, folder, close }: PanelProps & { folder: string | null }) {
  const [passwords, setPasswords] = usePasswords()
  const turnOn = async () => {
    const input = { expectedUserId: userId, ...proofOf(passwords), folder }
    const status = await provingVault(call("vault_backup_auto_enable", { input }))
    useBackups.setState({ status, failed: "" })
    close()
    backUp(userId).catch(() => {}) // the settings show the error
  }
  return (
    <Panel title="Daily backups" close={close} main={{ label: "Turn on", act: turnOn }}>
      <Line label="Folder">
        <Path path={folder ?? ""} />
      </Line>
      <PasswordFields value={passwords} change={setPasswords} />
    </Panel>
  )
}

/** Names the vault. Otherwise a backup would offer to replace another vault's from the same day. */
function fileName() {
  const name = plain(vaultName(vaultNow()!), 40).replaceAll("/", "-")
  return `vostel-${name}-${new Date().toLocaleDateString("sv")}.vostel-vault`
}

/** The last backup that was saved to a file of the user's choice. */
export const { use: useSaved, set: setSaved } = shared<{ at: number | null; path: string } | null>(
  "saved-backup",
  null,
)

/** Returns the folder that the settings show. It may not exist before the first backup. */
async function usualFolder() {
  const { autoFolder, defaultFolder } = useBackups.getState().status ?? {}
  const folder = autoFolder ?? defaultFolder
  if (!folder) return call("local_get_home_dir")
  await call("local_create_dir", { path: folder }).catch(() => {}) // it usually exists
  return folder
}

/** Writes a single backup to a file that the user chooses. */
export function SaveBackup({ userId, close }: PanelProps) {
  const [passwords, setPasswords] = usePasswords()
  const save = async () => {
    const proof = proofOf(passwords)
    const { password } = proof.account
    if (password) await provingVault(call("vault.check_password", { userId, password }))
    const defaultPath = inFolder(await usualFolder(), fileName())
    const options = { title: "Save backup", defaultPath, filters: backupFiles }
    const path = await call("dialog.save", { options })
    if (!path) return
    await withContents(userId, (contents) => {
      const input = { ...contents, ...proof, expectedUserId: userId, complete: true, path }
      return provingVault(call("vault_backup_export", { input }))
    })
    await loadBackups(userId)
    setSaved({ at: useBackups.getState().status!.lastBackupAt, path })
    close()
  }
  return (
    <Panel title="Back up now" close={close} main={{ label: "Save…", act: save }}>
      <PasswordFields value={passwords} change={setPasswords} />
    </Panel>
  )
}
