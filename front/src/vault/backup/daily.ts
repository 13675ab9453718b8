import { create } from "zustand"

import { type BackupContents, type BackupStatus, call } from "../../backend"
import { isSameDay } from "../../ui/text"
import { nameOfUnreadable } from "../Unreadable"
import type { Unreadable } from "../entries"
import { unreadableIn, vaultContents } from "./contents"

interface Backups {
  /** Null until it's loaded. */
  status: BackupStatus | null
  running: boolean
  /** Why the last automatic backup failed. */
  failed: string
  /** The entry that the last backup failed for, if that was why. */
  unreadable: readonly Unreadable[]
}

const unknown: Backups = { status: null, running: false, failed: "", unreadable: [] }

export const useBackups = create<Backups>(() => unknown)

const minute = 60_000
/** The first backup waits, so that it doesn't slow down the start of the program. */
const pauseAtStart = minute / 2
/** How often vostel looks whether a backup is due. A timer for a whole day would stop while the computer sleeps. */
const backupDueInterval = minute
const pauseAfterFailure = 60 * minute

/** Whether automatic backups are on and there is none from today. */
const isDue = ({ autoFolder, lastBackupAt }: BackupStatus, now = Date.now()) =>
  autoFolder !== null && !isSameDay(lastBackupAt ?? 0, now)

/** Backs up the vault once a day. Returns a function that stops it. */
export function followBackups(userId: string) {
  let failedAt = -Infinity
  const backUpIfDue = async () => {
    const { status, running } = useBackups.getState()
    const now = Date.now()
    if (!status) return load()
    if (running || !isDue(status, now)) return
    if (Math.abs(now - failedAt) < pauseAfterFailure) return // the clock may have been set back
    await backUp(userId).catch(() => (failedAt = now))
  }
  const load = () => loadBackups(userId).catch((reason) => useBackups.setState({ failed: String(reason) }))
  const timer = setInterval(backUpIfDue, backupDueInterval)
  const first = setTimeout(backUpIfDue, pauseAtStart)
  load()
  return () => {
    clearInterval(timer)
    clearTimeout(first)
    useBackups.setState(unknown)
  }
}

export async function loadBackups(userId: string) {
  const status = await call("vault_backup_status", { expectedUserId: userId })
  useBackups.setState({ status, failed: "", unreadable: [] })
}

/** Calls `write` with the content of the whole vault. If an unreadable entry makes it fail, the error says so. */
export async function withContents<T>(userId: string, write: (contents: BackupContents) => Promise<T>) {
  const contents = await vaultContents(userId)
  try {
    return await write(contents)
  } catch (reason) {
    const entry = unreadableIn(contents, reason)
    useBackups.setState({ unreadable: entry ? [entry] : [] })
    throw entry ? `The vault has an ${nameOfUnreadable(entry)}. Delete it, then back up again.` : reason
  }
}

/** Writes today's automatic backup. The settings show an error until a backup succeeds. */
export async function backUp(userId: string) {
  useBackups.setState({ running: true })
  try {
    const { lastBackupAt } = await withContents(userId, (contents) =>
      call("vault_backup_auto_run", { input: { ...contents, expectedUserId: userId } }),
    )
    useBackups.setState(({ status }) => ({
      status: status && { ...status, lastBackupAt },
      failed: "",
      unreadable: [],
    }))
  } catch (reason) {
    useBackups.setState({ failed: String(reason) })
    throw reason
  } finally {
    useBackups.setState({ running: false })
  }
}
