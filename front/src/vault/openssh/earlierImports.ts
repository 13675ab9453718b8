import { type ForwardSpec, type ScannedHost, call } from "../../backend"
import { inserting } from "../entries"

// Remembers which hosts and keys of a configuration the vault had after an import. Those that it no longer has were
// deleted by the user. Like the vault, this is on this device only, and is deleted with it.

/** The ids of hosts in the vault by their names in the configuration, and those of keys by their fingerprints. Port
 *  forwards have an entry, too. */
export type EarlierImports = ReadonlyMap<string, string>

const keyOf = (userId: string, path: string) => `openssh_import:${userId}:${path}`

/** The name of a port forward's entry. */
export const forwardOf = (host: string, { id }: ForwardSpec) => `${host} ${id}`

export async function earlierImports(userId: string, path: string): Promise<EarlierImports> {
  const sql = "SELECT value FROM cache_metadata WHERE key = ?"
  const { rows } = await call("cache_execute_sql", { sql, params: [keyOf(userId, path)], method: "get" })
  return new Map(JSON.parse(String(rows[0]?.value ?? "[]")))
}

/** Adds hosts by their ids in the vault, and the ids of keys by their fingerprints. */
export async function noteImport(
  userId: string,
  path: string,
  hosts: ReadonlyMap<string, ScannedHost>,
  keys: ReadonlyMap<string, string>,
) {
  const all = new Map([...(await earlierImports(userId, path)), ...keys])
  for (const [id, { name, portForwards }] of hosts) {
    all.set(name, id)
    for (const forward of portForwards) all.set(forwardOf(name, forward), id)
  }
  const row = { key: keyOf(userId, path), value: JSON.stringify([...all]) }
  const overOld = "(key) DO UPDATE SET value = excluded.value"
  await call("cache_execute_sql", inserting("cache_metadata", row, overOld))
}
