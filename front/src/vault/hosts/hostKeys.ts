import {
  type AcceptedKey,
  type ImportedFingerprint,
  type EncryptedFingerprintRecord,
  type SeenHostKey,
  type SqlStatement,
  call,
} from "../../backend"
import { deleteEntry, inserting } from "../entries"
import { changeHosts } from "./changeHost"
import { wayOf } from "./route"
import { userOn } from "./signIn"
import { type Host, endpointOf, useHosts } from "./store"

// The accepted host keys, with the times at which they were seen. They are only for display and comparison: the back
// end decides which keys to trust from its own data.

/** Where a host key was seen: an address, in the form in which the back end compares it, and the way there. */
function placeOf({ id, host, port }: Host) {
  const way = wayOf(id, useHosts.getState().hosts)
  const hostname = host.trim().toLowerCase()
  return { hostname: way ? `${hostname} via ${way}` : hostname, port }
}

/** Returns what was seen of a host's key, or null. */
export async function seenHostKey(host: Host): Promise<SeenHostKey | null> {
  const place = placeOf(host)
  const seen = await seenAt(place)
  const hostname = place.hostname.split(" via ")[0]!
  if (seen || hostname === place.hostname) return seen
  // An earlier version recorded the address alone, which may be that of another server.
  const old = await seenAt({ ...place, hostname })
  return old?.hostEntryId === host.id ? old : null
}

async function seenAt(address: ReturnType<typeof placeOf>): Promise<SeenHostKey | null> {
  const { userId } = useHosts.getState()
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

/** Runs changes one after the other, also those of other windows: each starts from the result of the one before. */
const inTurn = (change: () => Promise<unknown>) => navigator.locks.request("host-keys", change)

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
    ...placeOf(host),
    ...{ fingerprint, hostKeyType, algorithm: "sha256" },
    ...{ hostName: host.name, username: userOn(host), hostEntryId: hostId },
    ...(before && { id: before.id }),
    ...(before && isSame && { firstSeen: before.firstSeen, seenCount: before.seenCount + 1 }),
    history: before && !isSame ? [...history, { ...before, replacedAt: now }] : history,
  })
  const former: SqlStatement = {
    sql: "DELETE FROM cache_encrypted_fingerprint WHERE cacheOwnerUserId = ? AND id = ?",
    params: [userId, before?.id ?? ""],
    method: "run",
  }
  await call("cache_execute_sql_batch", { statements: [former, writing] })
}

/** Returns the hosts that share a host key because they have the same address behind the same jump hosts. */
export function hostsWithKeyOf(host: Host) {
  const isSame = (other: Host) => endpointOf(other) === endpointOf(host) && wayOf(other.id, hosts) === way
  const { hosts } = useHosts.getState()
  const way = wayOf(host.id, hosts)
  return [...hosts.values()].filter(isSame)
}

/** Makes the next connection treat the key of a host as new. */
export async function forgetHostKey(host: Host) {
  const { userId } = useHosts.getState()
  await call("host_forget_host_key", { hostname: host.host, port: host.port, hostId: host.id })
  // The keys in their entries would be trusted again after the next start.
  await changeHosts(hostsWithKeyOf(host).map(({ id }) => ({ id, members: { serverFingerprint: null } })))
  const seen = await seenHostKey(host)
  if (!seen) return
  await inTurn(() => deleteEntry("fingerprint", userId, seen.id))
  await call("fingerprint_remove", { id: seen.id })
}
