import { type Seal, type SealedEntry, type SqlStatement, type SqlValue, call } from "../backend"

// The vault's entries, as sealed rows of the local database. Only the back end can read their content.
// Functions like `deleting` return an SQL statement, and those like `deleteEntry` run it.

export type Kind = "host" | "folder" | "identity" | "keys"

/** The members of a row that aren't sealed. */
export interface Place {
  /** For hosts. */
  folderId?: string | null
  /** For keys and identities. */
  folder?: string | null
  parentId?: string | null
  favorite?: number
  sortOrder?: number
  lastUsedAt?: number | null
}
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

/** Rows with this source exist only on this device, and no server can restore them. */
const source = "device"

/** An entry that the back end couldn't open. */
export interface Unreadable {
  /** Host keys have no list of their own. */
  kind: Kind | "fingerprint"
  id: string
  /** The back end's sentence; empty if there is none. */
  reason: string
}

const changeKey = "vostel-entries-changed"

/** Calls the listener when another window has changed an entry. Returns a function that stops it. */
export function onChangeElsewhere(listener: () => void): () => void {
  const onStorage = ({ key }: StorageEvent) => key === changeKey && listener()
  window.addEventListener("storage", onStorage)
  return () => window.removeEventListener("storage", onStorage)
}

/** The change whose turn it is in this window. */
let current: { hasWritten: boolean } | undefined

/** How long a change waits for those before it, in milliseconds. */
const longestTurn = 60_000

/** Runs changes to stored entries one after the other, also those of other windows. Each change has to start from the
 *  result of the one before, and must not bring back an entry that another one has deleted. A change whose turn doesn't
 *  come fails after a while; one that never ends keeps its turn, as its late end could undo others. Don't call this
 *  within a change. Entries with new ids, and changes of `Place` only, need no turn.
 *
 *  Other windows are told at the end, because they ask the back end's memory about hosts, which may change after the
 *  entries. */
export function inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
  const wait = new AbortController()
  const tooLong = "An earlier change to the vault hasn’t been saved yet. Try again, or restart vostel."
  const timer = setTimeout(() => wait.abort(tooLong), longestTurn)
  return navigator.locks.request("entries", { signal: wait.signal }, async () => {
    clearTimeout(timer)
    const turn = (current = { hasWritten: false })
    try {
      return await change()
    } finally {
      current = undefined
      if (turn.hasWritten) tellOthers()
    }
  })
}

const tellOthers = () => globalThis.localStorage?.setItem(changeKey, crypto.randomUUID())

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

export interface NewRow {
  kind: Kind
  entry: SealedEntry
  place?: Place | undefined
}

/** Writes entries, and replaces those with the same ids. Missing members of `place` keep their old values. Either all
 *  entries are written or none. */
export async function writeEntries(userId: string, rows: NewRow[], others: SqlStatement[] = []) {
  const statements = [...rows.map((row) => writing(userId, row)), ...others]
  await call("cache_execute_sql_batch", { statements })
  if (current) current.hasWritten = true
  else tellOthers()
}

export const writeEntry = (kind: Kind, userId: string, entry: SealedEntry, place?: Place) =>
  writeEntries(userId, [{ kind, entry, place }])

function writing(userId: string, { kind, entry, place }: NewRow): SqlStatement {
  const now = Date.now()
  const changing: Record<string, SqlValue> = { ...place, updatedAt: now }
  for (const column of sealColumns) changing[column] = entry[column]
  const row: Record<string, SqlValue> = {
    id: entry.id,
    cacheOwnerUserId: userId,
    userId,
    source,
    personalWorkspaceId: entry.personalWorkspaceId,
    createdAt: now,
    ...changing,
  }
  const changes = Object.keys(changing).map((column) => `${column} = excluded.${column}`)
  const overOld = `(cacheOwnerUserId, id, source) DO UPDATE SET ${changes.join(", ")}`
  return inserting(`cache_encrypted_${kind}`, row, overOld)
}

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

/** Changes members of a row that aren't sealed. */
export function placing(kind: Kind, userId: string, id: string, place: Place): SqlStatement {
  const changes = Object.keys(place).map((column) => `${column} = ?`)
  const sql = `UPDATE cache_encrypted_${kind} SET ${changes.join(", ")} WHERE cacheOwnerUserId = ? AND id = ?`
  return { sql, params: [...(Object.values(place) as SqlValue[]), userId, id], method: "run" }
}

export const placeEntry = (kind: Kind, userId: string, id: string, place: Place) =>
  writeEntries(userId, [], [placing(kind, userId, id, place)])

/** Moves the content of a folder to another folder. */
export const moving = (
  kind: "host" | "folder",
  column: "folderId" | "parentId",
  userId: string,
  from: string,
  to: string | null,
): SqlStatement => ({
  sql: `UPDATE cache_encrypted_${kind} SET ${column} = ? WHERE cacheOwnerUserId = ? AND ${column} = ?`,
  params: [to, userId, from],
  method: "run",
})

export const deleting = (kind: Unreadable["kind"], userId: string, id: string): SqlStatement => ({
  sql: `DELETE FROM cache_encrypted_${kind} WHERE cacheOwnerUserId = ? AND id = ?`,
  params: [userId, id],
  method: "run",
})

export const deleteEntry = (kind: Unreadable["kind"], userId: string, id: string) =>
  inTurn(() => writeEntries(userId, [], [deleting(kind, userId, id)]))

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

/** Seals a new entry without storing it. */
export async function sealEntry(
  userId: string,
  entryId: string,
  payload: object,
  workspace: string | Promise<string> = workspaceOf(userId),
): Promise<SealedEntry> {
  const personalWorkspaceId = await workspace
  const seal = await call("km_create_vault_entry", {
    payloadJson: JSON.stringify({ createdAt: timeOfBirth(), ...payload }),
    entryId,
    expectedUserId: userId,
    personalWorkspaceId,
  })
  return { id: entryId, teamId: null, personalWorkspaceId, ...seal }
}

/** Changes some members of a sealed entry and seals it again. The others stay, including members that pages don't
 *  know. */
export async function resealEntry<Entry extends SealedEntry>(userId: string, entry: Entry, changes: object) {
  const updatesJson = JSON.stringify(changes)
  const input = { ...entry, entryId: entry.id, updatesJson, expectedUserId: userId }
  return { ...entry, ...(await call("vm_update_entry", { input })) }
}

/** The same for a stored entry. The result isn't stored yet. */
export const changeEntry = async (kind: Kind, userId: string, entryId: string, changes: object) =>
  resealEntry(userId, await readEntry(kind, userId, entryId), changes)
