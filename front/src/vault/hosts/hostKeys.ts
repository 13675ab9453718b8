import { type AcceptedKey, type KnownHostKey, type SeenHostKey, type SqlStatement, call } from "../../backend"
import { deleting, inserting } from "../entries"
import { type Host, clearHostKey, endpointOf, inTurn, useHosts } from "./store"

// The host keys that were accepted, with when they were seen. They are there to be looked at and compared: which key is
// trusted, the back end decides with what it keeps itself.

/** As the back end compares addresses. */
const addressOf = ({ host, port }: Pick<Host, "host" | "port">) => ({
  hostname: host.trim().toLowerCase(),
  port,
})

/** Returns what was seen of the host key at an address, or null. */
export async function seenHostKey(host: Pick<Host, "host" | "port">): Promise<SeenHostKey | null> {
  const { userId } = useHosts.getState()
  const address = addressOf(host)
  const hash = await call("fingerprint_hostname_hash", { ...address, expectedUserId: userId })
  const { rows } = await call("cache_execute_sql", {
    sql: "SELECT * FROM cache_encrypted_fingerprint WHERE cacheOwnerUserId = ? AND hostnameHash = ?",
    params: [userId, hash],
    method: "get",
  })
  if (!rows[0]) return null
  await call("fingerprint_load", { record: rows[0] })
  return call("fingerprint_get", address)
}

/** Returns what writes a host key that isn't known yet. */
export async function writingHostKey(
  userId: string,
  key: KnownHostKey & Partial<SeenHostKey>,
): Promise<SqlStatement> {
  const now = Date.now()
  const times = { firstSeen: now, lastSeen: now, seenCount: 1 }
  const sealed = await call("fingerprint_encrypt", {
    input: { id: crypto.randomUUID(), ...times, ...key, userId },
  })
  const row = { ...sealed, cacheOwnerUserId: userId, source: "device", createdAt: now, updatedAt: now }
  return inserting("cache_encrypted_fingerprint", row, "DO NOTHING")
}

/** Records that a host has shown its key to a connection. One that it replaces stays in its history. */
export const noteHostKey = (key: AcceptedKey) => inTurn(() => note(key))

async function note({ hostId, fingerprint, hostKeyType }: AcceptedKey) {
  const { userId, hosts } = useHosts.getState()
  const host = hosts.get(hostId)
  if (!host) return
  const now = Date.now()
  const before = await seenHostKey(host)
  const isSame = before?.fingerprint === fingerprint
  const history = before?.history ?? []
  const writing = await writingHostKey(userId, {
    ...addressOf(host),
    ...{ fingerprint, hostKeyType, algorithm: "sha256" },
    ...{ hostName: host.name, username: host.username, hostEntryId: hostId },
    ...(before && { id: before.id }),
    ...(before && isSame && { firstSeen: before.firstSeen, seenCount: before.seenCount + 1 }),
    history: before && !isSame ? [...history, { ...before, replacedAt: now }] : history,
  })
  const statements = before ? [deleting("fingerprint", userId, before.id), writing] : [writing]
  await call("cache_execute_sql_batch", { statements })
}

/** Returns the hosts that share a host key because they have the same address. */
export const hostsWithKeyOf = (host: Host) =>
  [...useHosts.getState().hosts.values()].filter((other) => endpointOf(other) === endpointOf(host))

/** Has the next connection treat the host key at an address as a new one. */
export async function forgetHostKey(host: Host) {
  const { userId } = useHosts.getState()
  await call("host_forget_host_key", { hostname: host.host, port: host.port })
  // What their entries say would be trusted again after the next start.
  for (const { id } of hostsWithKeyOf(host)) await clearHostKey(id)
  const seen = await seenHostKey(host)
  if (!seen) return
  await call("cache_execute_sql_batch", { statements: [deleting("fingerprint", userId, seen.id)] })
  await call("fingerprint_remove", { id: seen.id })
}
