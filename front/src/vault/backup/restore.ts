import {
  type BackupImport,
  type KnownHostKey,
  type SealedEntry,
  type SqlStatement,
  call,
} from "../../backend"
import { type Kind, type NewRow, inserting, sealEntry, workspaceOf, writeEntries } from "../entries"
import { loadHosts } from "../hosts/store"
import { loadKeys } from "../keys/store"

export interface OpenBackup extends BackupImport {
  /** Where its entries are sealed for. */
  personalWorkspaceId: string
}

/** Opens a backup. Nothing of it is stored yet. */
export async function readBackup(userId: string, path: string, password: string): Promise<OpenBackup> {
  const personalWorkspaceId = await workspaceOf(userId)
  const input = { expectedUserId: userId, path, password, personalWorkspaceId }
  return { ...(await call("vault_backup_import", { input })), personalWorkspaceId }
}

const kinds = { host: "host", "ssh-key": "keys", identity: "identity" } as const satisfies Record<
  string,
  Kind
>

/** Puts all that a backup brings beside what the vault has, or nothing of it. */
export async function restore(userId: string, backup: OpenBackup) {
  const { entries, folders, fingerprints, personalWorkspaceId } = backup
  const createdAt = Date.now()
  const rows: NewRow[] = entries.map(({ id, kind, favorite, folder, folderId, sortOrder, ...seal }) => ({
    kind: kinds[kind],
    entry: { ...seal, id, teamId: null, personalWorkspaceId } satisfies SealedEntry,
    place: {
      favorite: Number(favorite),
      ...(kind === "host" ? { folderId, sortOrder: sortOrder ?? 0 } : { folder }),
    },
  }))
  for (const { id, name, parentId, favorite, sortOrder } of folders)
    rows.push({
      kind: "folder",
      entry: await sealEntry(userId, id, { name, createdAt, schemaVersion: 1 }, personalWorkspaceId),
      place: { parentId, favorite: Number(favorite), sortOrder: sortOrder ?? 0 },
    })
  await writeEntries(userId, rows, await Promise.all(fingerprints.map((key) => writingHostKey(userId, key))))
  await Promise.all([loadHosts(userId), loadKeys(userId)])
}

/** Of a host whose key is known already, that one stays. */
async function writingHostKey(userId: string, key: KnownHostKey): Promise<SqlStatement> {
  const now = Date.now()
  const times = { firstSeen: now, lastSeen: now, seenCount: 1 }
  const sealed = await call("fingerprint_encrypt", {
    input: { ...key, ...times, id: crypto.randomUUID(), userId },
  })
  const row = { ...sealed, cacheOwnerUserId: userId, source: "device", createdAt: now, updatedAt: now }
  return inserting("cache_encrypted_fingerprint", row, "DO NOTHING")
}
