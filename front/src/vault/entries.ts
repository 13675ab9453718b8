import {
  type EntryChange,
  type Seal,
  type SealedEntry,
  type SqlStatement,
  type SqlValue,
  call,
} from "../backend"

// The vault's entries, as sealed rows of the local database. Only the back end can read their content and change them.

export type Kind = "host" | "folder" | "identity" | "keys"

/** The members of a row that aren't sealed. */
export type Place = NonNullable<EntryChange["place"]>
export type Row = SealedEntry & Place

const sealColumns = [
  "encryptedCek",
  "cekNonce",
  "encryptedPayload",
  "payloadNonce",
  "payloadAad",
] as const satisfies (keyof Seal)[]

const placeColumns: Record<Kind, (keyof Place)[]> = {
  host: ["folderId", "favorite", "sortOrder", "lastUsedAt"],
  folder: ["parentId", "favorite", "sortOrder"],
  identity: ["folder", "favorite"],
  keys: ["folder", "favorite"],
}
const readColumns = (kind: Kind) =>
  ["id", "teamId", "personalWorkspaceId", ...sealColumns, ...placeColumns[kind]].join(", ")

/** An entry that the back end couldn't open. */
export interface Unreadable {
  /** Host keys have no list of their own. */
  kind: Kind | "fingerprint"
  id: string
  /** The back end's sentence; empty if there is none. */
  reason: string
}

export async function readEntries(kind: Kind, userId: string): Promise<Row[]> {
  const sql = `SELECT ${readColumns(kind)} FROM cache_encrypted_${kind} WHERE cacheOwnerUserId = ?`
  const { rows } = await call("cache_execute_sql", { sql, params: [userId], method: "all" })
  return rows as unknown as Row[]
}

export async function readEntry(kind: Kind, userId: string, id: string): Promise<Row> {
  const sql = `SELECT ${readColumns(kind)} FROM cache_encrypted_${kind} WHERE cacheOwnerUserId = ? AND id = ?`
  const { rows } = await call("cache_execute_sql", { sql, params: [userId, id], method: "get" })
  if (!rows[0]) throw "This item no longer exists."
  return rows[0] as unknown as Row
}

export type Change = Omit<EntryChange, "members"> & { members?: object }

/** Changes entries in the vault and in the back end's memory: all of them, or none if that fails. Then the other windows
 *  load them again. */
export function writeEntries(userId: string, changes: readonly Change[]) {
  const asText = ({ members, ...change }: Change): EntryChange => ({
    ...change,
    ...(members && { members: JSON.stringify(members) }),
  })
  return call("vault.write_entries", { userId, changes: changes.map(asText) })
}

export const deleteEntry = (kind: Unreadable["kind"], userId: string, id: string) =>
  writeEntries(userId, [{ kind, id, isDeleted: true }])

/** Inserts a row. `onConflict` is the part of the statement that says what to do if the row already exists. */
export function inserting(table: string, row: Record<string, SqlValue>, onConflict: string): SqlStatement {
  const columns = Object.keys(row)
  return {
    sql: `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")})
          ON CONFLICT ${onConflict}`,
    params: Object.values(row),
    method: "run",
  }
}

/** The personal workspace for new entries: that of their folder, or else that of any existing entry. In an empty vault,
 *  it's the one with the account's id. */
export async function workspaceOf(userId: string, folderId: string | null = null): Promise<string> {
  const kinds: Kind[] = ["folder", "host", "keys", "identity"]
  const statements = kinds.map((kind): SqlStatement => ({
    sql: `SELECT personalWorkspaceId FROM cache_encrypted_${kind} WHERE cacheOwnerUserId = ?
          AND personalWorkspaceId IS NOT NULL ORDER BY id = ? DESC LIMIT 1`,
    params: [userId, folderId],
    method: "get",
  }))
  const found = await call("cache_execute_sql_batch", { statements })
  return String(
    found.find(({ rows }) => rows[0]?.personalWorkspaceId)?.rows[0]!.personalWorkspaceId ?? userId,
  )
}

let lastBirth = 0

/** The creation time of a new entry. No other entry has the same, so a restore recognizes entries by it after all
 *  changes. */
export const timeOfBirth = () => (lastBirth = Math.max(lastBirth + 1, Date.now()))
