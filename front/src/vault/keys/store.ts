import { create } from "zustand"

import { type EntrySummary, type HostInfo, type SealedEntry, type Fido2Key, call } from "../../backend"
import { byName } from "../../ui/text"
import {
  type Change,
  type Unreadable,
  deleteEntry,
  readEntries,
  timeOfBirth,
  workspaceOf,
  writeEntries,
} from "../entries"

interface Keys {
  userId: string
  /** Sorted by name, like the identities. */
  keys: ReadonlyMap<string, EntrySummary>
  identities: ReadonlyMap<string, EntrySummary>
  unreadable: readonly Unreadable[]
  /** Why the keys and identities couldn't be loaded. */
  error: string
  loading: boolean
}

const nothing: Keys = {
  userId: "",
  keys: new Map(),
  identities: new Map(),
  unreadable: [],
  error: "",
  loading: true,
}

export const useKeys = create<Keys>(() => nothing)

/** Loads all keys and identities of a vault into the store, with any errors. */
export async function loadKeys(userId: string): Promise<void> {
  if (useKeys.getState().userId !== userId) useKeys.setState({ ...nothing, userId }, true)
  const before = useKeys.getState()
  const state = await openKeys(userId).catch((reason) => ({ error: String(reason) }))
  const now = useKeys.getState()
  if (now.userId !== userId) return
  if (now !== before) return loadKeys(userId) // as in `loadHosts`
  useKeys.setState({ ...state, loading: false })
}

async function openKeys(userId: string): Promise<Partial<Keys>> {
  const [keys, identities] = await Promise.all([openAll("keys", userId), openAll("identity", userId)])
  return {
    keys: keys.opened,
    identities: identities.opened,
    unreadable: [...keys.unreadable, ...identities.unreadable],
    error: "",
  }
}

/** Entries by their ids, in the order of their names. */
const inOrder = (entries: Iterable<EntrySummary>): ReadonlyMap<string, EntrySummary> =>
  new Map([...entries].sort((a, b) => byName(a.label, b.label)).map((entry) => [entry.entryId, entry]))

async function openAll(kind: keyof typeof kinds, userId: string) {
  const rows = await readEntries(kind, userId)
  // The back end may know more than the row contains, such as a typed passphrase that wasn't saved.
  const known = await Promise.all(
    rows.map(({ id }) =>
      call("vm_get_entry_data", { entryId: id, includeSensitive: false }).then(
        ({ metadata }) => metadata,
        () => null,
      ),
    ),
  )
  const encryptedEntries = rows.filter((_, index) => !known[index])
  const loaded = await call(kinds[kind].loadAll, { encryptedEntries })
  const summaries = [...known, ...loaded.map(({ metadata }) => metadata)].filter((summary) => !!summary)
  return {
    opened: inOrder(summaries),
    unreadable: loaded.flatMap(({ entryId, error }) => (error ? { kind, id: entryId, reason: error } : [])),
  }
}

export const forgetKeys = () => useKeys.setState(nothing, true)

/** The ids and labels of keys or identities, for a select field. */
export const labels = (entries: ReadonlyMap<string, EntrySummary>) =>
  [...entries.values()].map(({ entryId, label }): [string, string] => [entryId, label])

export const isSecurityKey = (key: EntrySummary) => key.keyType?.startsWith("sk-") ?? false

/** The ids of the keys that a host may sign in with. Choosing another key replaces them all. */
export const keysOf = ({ sshKeyId, sshKeyIds }: { sshKeyId?: string | null; sshKeyIds?: string[] }) =>
  (sshKeyIds?.[0] === sshKeyId && sshKeyIds) || (sshKeyId ? [sshKeyId] : [])

/** Whether the key or identity that a host signs in with is missing from the vault, or would be if it had only these. */
export function missingFrom(
  host: Pick<HostInfo, "authType" | "sshKeyIds"> & {
    [id in "sshKeyId" | "fido2KeyId" | "identityId"]?: string | null
  },
  { keys, identities }: Pick<Keys, "keys" | "identities"> = useKeys.getState(),
): "key" | "identity" | null {
  const has = {
    publicKey: keysOf(host).some((id) => keys.has(id)), // any may be the right one
    fido2Key: keys.has(host.fido2KeyId ?? ""),
    identity: identities.has(host.identityId ?? ""),
    password: true,
    none: true,
  }[host.authType]
  return has ? null : host.authType === "identity" ? "identity" : "key"
}

/** The content of a key's sealed entry. Members that a change leaves out stay as they are. */
interface KeyPayload extends Partial<Omit<Fido2Key, "keyType">> {
  label: string
  keyType: string
  publicKey: string
  fingerprint: string
  privateKey: string
  passphrase?: string
  originalPrivateKey?: string
  originalFormat?: string
  comment?: string
  certificate?: string | null
}

export interface IdentityPayload {
  label: string
  username: string
  password?: string | null | undefined
  sshKeyId?: string | null
  notes?: string
}

/** What differs between the two kinds of entries that the back end's vault manager holds. */
const kinds = {
  keys: {
    list: "keys",
    type: "ssh-key",
    loadAll: "vm_load_key_entries",
  },
  identity: {
    list: "identities",
    type: "identity",
    loadAll: "vm_load_identity_entries",
  },
} as const

/** Adds a key to the open vault. Rejects if that isn't the vault of `userId`. */
export const addKey = (payload: KeyPayload, userId?: string) => add("keys", payload, userId)
export const changeKey = (id: string, members: Partial<KeyPayload>) => write("keys", { id, members })
/** Saves a key that the back end has sealed for the vault. */
export const keepKey = ({ id, personalWorkspaceId, ...seal }: SealedEntry) =>
  write("keys", { id, personalWorkspaceId, seal, members: {} })
export const saveIdentity = (id: string | null, members: IdentityPayload) =>
  id ? write("identity", { id, members }) : add("identity", members)

async function add(kind: keyof typeof kinds, payload: object, userId = useKeys.getState().userId) {
  const members = { createdAt: timeOfBirth(), type: kinds[kind].type, ...payload }
  const personalWorkspaceId = await workspaceOf(userId)
  return write(kind, { id: crypto.randomUUID(), personalWorkspaceId, members }, userId)
}

/** Uses this passphrase for a key until the vault is locked, without saving it in the vault. */
export const changePassphrase = (id: string, passphrase: string) =>
  write("keys", { id, members: { passphrase }, untilLocked: true })

/** Saves the passphrase that the back end uses in the vault. */
export async function keepPassphrase(id: string) {
  const { passphrase } = await call("vm_get_entry_data", { entryId: id, includeSensitive: true })
  await changeKey(id, { passphrase })
}

/** Gives an identity a password, unless it has one. Without `save`, it's only used until the vault is locked. Returns
 *  whether the identity has taken it. */
export async function giveIdentityPassword(id: string, password: string, save: boolean): Promise<boolean> {
  // Another window may have given it one that this page doesn't know of.
  const { metadata } = await call("vm_get_entry_data", { entryId: id, includeSensitive: false })
  if (metadata.hasPassword) return false
  await write("identity", { id, members: { password }, untilLocked: !save })
  return true
}

/** Creates or changes a key or an identity, and returns its id. */
async function write(
  kind: keyof typeof kinds,
  change: Omit<Change, "kind">,
  userId = useKeys.getState().userId,
): Promise<string> {
  const { list } = kinds[kind]
  const { id: entryId } = change
  await writeEntries(userId, [{ ...change, kind }])
  const { metadata } = await call("vm_get_entry_data", { entryId, includeSensitive: false })
  useKeys.setState((state) => ({
    [list]: inOrder(new Map(state[list]).set(entryId, metadata).values()),
  }))
  return entryId
}

export const deleteKey = (id: string) => remove("keys", id)
export const deleteIdentity = (id: string) => remove("identity", id)

async function remove(kind: keyof typeof kinds, id: string) {
  const { list } = kinds[kind]
  const { userId } = useKeys.getState()
  await deleteEntry(kind, userId, id)
  useKeys.setState((state) => {
    const rest = new Map(state[list])
    rest.delete(id)
    return { [list]: rest }
  })
}
