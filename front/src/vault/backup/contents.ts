import { type BackupContents, type BackupEntryInput, type SealedEntry, call, kindOf } from "../../backend"
import { type Kind, type Row, type Unreadable, readEntries } from "../entries"

const kinds = {
  folder: "folder",
  keys: "ssh-key",
  identity: "identity",
  host: "host",
} as const satisfies Record<Kind, BackupEntryInput["kind"]>

const entryOf = (kind: BackupEntryInput["kind"], row: Row): BackupEntryInput => ({
  ...row,
  kind,
  favorite: !!row.favorite,
  folder: row.folder ?? null,
  folderId: row.folderId ?? null,
  sortOrder: row.sortOrder ?? null,
  parentId: row.parentId ?? null,
})

export const notInBackups = "Settings and AI agents’ access aren’t included."

/** The whole vault, with its entries sealed as they are stored. */
export async function vaultContents(userId: string): Promise<BackupContents> {
  const entries = await Promise.all(
    (Object.keys(kinds) as Kind[]).map(async (kind) =>
      (await readEntries(kind, userId)).map((row) => entryOf(kinds[kind], row)),
    ),
  )
  const { rows } = await call("cache_execute_sql", {
    sql: `SELECT id, teamId, encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad
          FROM cache_encrypted_fingerprint WHERE cacheOwnerUserId = ?`,
    params: [userId],
    method: "all",
  })
  const hostKeys = rows as unknown as SealedEntry[]
  return { entries: [...entries.flat(), ...hostKeys.map((row) => entryOf("fingerprint", row))] }
}

/** The entry that made a backup fail, if an entry was the reason. */
export function unreadableIn({ entries }: BackupContents, reason: unknown): Unreadable | undefined {
  if (kindOf(reason) !== "entryUnreadable") return
  const entry = entries.find(({ id }) => String(reason).includes(id))
  if (!entry) return
  const kind = (Object.keys(kinds) as Kind[]).find((kind) => kinds[kind] === entry.kind)
  return { kind: kind ?? "fingerprint", id: entry.id, reason: "" }
}
