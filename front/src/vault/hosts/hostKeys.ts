import {
  type AcceptedKey,
  type ImportedFingerprint,
  type EncryptedFingerprintRecord,
  type SeenHostKey,
  type SqlStatement,
  call,
} from "../../backend"
import { deleting, inTurn, inserting } from "../entries"
import { clearHostKey } from "./changeHost"
import { type Host, endpointOf, useHosts } from "./store"

// The accepted host keys, with the times at which they were seen. They are only for display and comparison: the back
// end decides which keys to trust from its own data.

/** Writes an address the way the back end compares it. */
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
  await call("fingerprint_load", { record: rows[0] as unknown as EncryptedFingerprintRecord })
  return call("fingerprint_get", address)
}

/** Returns the statement that stores a host key, unless its address has one already. */
export async function writingHostKey(
  userId: string,
  key: ImportedFingerprint & Partial<SeenHostKey>,
): Promise<SqlStatement> {
  const now = Date.now()
  const times = { firstSeen: now, lastSeen: now, seenCount: 1 }
  const sealed = await call("fingerprint_encrypt", {
    input: { id: crypto.randomUUID(), ...times, ...key, userId },
  })
  const row = { ...sealed, cacheOwnerUserId: userId, source: "device", createdAt: now, updatedAt: now }
  return inserting("cache_encrypted_fingerprint", row, "DO NOTHING")
}

/** Records that a connection has seen a host's key. A key that it replaces stays in the history. */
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

/** Makes the next connection treat the host key of an address as new. */
export async function forgetHostKey(host: Host) {
  const { userId } = useHosts.getState()
  await call("host_forget_host_key", { hostname: host.host, port: host.port })
  // The keys in their entries would be trusted again after the next start.
  for (const { id } of hostsWithKeyOf(host)) await clearHostKey(id)
  const seen = await seenHostKey(host)
  if (!seen) return
  const statements = [deleting("fingerprint", userId, seen.id)]
  await inTurn(() => call("cache_execute_sql_batch", { statements }))
  await call("fingerprint_remove", { id: seen.id })
}
