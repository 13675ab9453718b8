import { type ForwardSpec, type ScannedHost, call } from "../../backend"
import { inserting } from "../entries"

// Remembers which hosts of a configuration the vault had after an import. Those that it no longer has were deleted by the
// user. Like the vault, this is on this device only, and is deleted with it.

const keyOf = (userId: string, path: string) => `openssh_import:${userId}:${path}`

/** Hosts are in the list by their names, and port forwards by this text. */
export const forwardOf = (host: string, { id }: ForwardSpec) => `${host} ${id}`

export async function earlierImports(userId: string, path: string): Promise<string[]> {
  const sql = "SELECT value FROM cache_metadata WHERE key = ?"
  const { rows } = await call("cache_execute_sql", { sql, params: [keyOf(userId, path)], method: "get" })
  return JSON.parse(String(rows[0]?.value ?? "[]"))
}

export async function noteImport(userId: string, path: string, hosts: readonly ScannedHost[]) {
  const all = new Set(await earlierImports(userId, path))
  for (const { name, portForwards } of hosts) {
    all.add(name)
    for (const forward of portForwards) all.add(forwardOf(name, forward))
  }
  const row = { key: keyOf(userId, path), value: JSON.stringify([...all]) }
  await call(
    "cache_execute_sql",
    inserting("cache_metadata", row, "(key) DO UPDATE SET value = excluded.value"),
  )
}
