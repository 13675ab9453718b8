import { create } from "zustand"

import { type EntrySummary, type HostInfo, type SealedEntry, type SecurityKey, call } from "../../backend"
import { type Unreadable, changeEntry, deleteEntry, readEntries, sealEntry, writeEntry } from "../entries"

interface Keys {
  userId: string
  keys: ReadonlyMap<string, EntrySummary>
  identities: ReadonlyMap<string, EntrySummary>
  unreadable: readonly Unreadable[]
  /** Why nothing could be read. */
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

/** Opens all keys and identities of a vault, and tells in the store what went wrong. */
export async function loadKeys(userId: string) {
  if (useKeys.getState().userId !== userId) useKeys.setState({ ...nothing, userId }, true)
  const state = await openKeys(userId).catch((reason) => ({ error: String(reason) }))
  if (useKeys.getState().userId === userId) useKeys.setState({ ...state, loading: false })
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

async function openAll(kind: keyof typeof kinds, userId: string) {
  const rows = await readEntries(kind, userId)
  // What the back end knows already may be more than the row says: a passphrase that was typed for today.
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
    opened: new Map(summaries.map((summary) => [summary.entryId, summary])),
    unreadable: loaded.flatMap(({ entryId, error }) => (error ? { kind, id: entryId, reason: error } : [])),
  }
}

export const forgetKeys = () => useKeys.setState(nothing, true)

/** Keys or identities, for a choice among them. */
export const labels = (entries: ReadonlyMap<string, EntrySummary>) =>
  [...entries.values()].map(({ entryId, label }): [string, string] => [entryId, label])

export const isSecurityKey = (key: EntrySummary) => key.keyType?.startsWith("sk-") ?? false

/** What a host wants to be signed in to with, but the vault doesn't have. */
export function missingFrom(
  host: Pick<HostInfo, "authType"> & { [id in "sshKeyId" | "fido2KeyId" | "identityId"]?: string | null },
): "key" | "identity" | null {
  const { keys, identities } = useKeys.getState()
  const has = {
    publicKey: keys.has(host.sshKeyId ?? ""),
    fido2Key: keys.has(host.fido2KeyId ?? ""),
    identity: identities.has(host.identityId ?? ""),
    password: true,
    none: true,
  }[host.authType]
  return has ? null : host.authType === "identity" ? "identity" : "key"
}

/** What a key's sealed entry says. What a change leaves out stays as it is stored. */
interface KeyPayload extends Partial<SecurityKey> {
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
    secret: "passphrase",
    load: "vm_load_key_entry",
    loadAll: "vm_load_key_entries",
  },
  identity: {
    list: "identities",
    type: "identity",
    secret: "password",
    load: "vm_load_identity_entry",
    loadAll: "vm_load_identity_entries",
  },
} as const

export const addKey = (payload: KeyPayload) => add("keys", payload)
export const changeKey = (id: string, changes: Partial<KeyPayload>) => change("keys", id, changes)
/** Puts a key that the back end has sealed into the vault. */
export const keepKey = (entry: SealedEntry) => put("keys", entry)
export const saveIdentity = (id: string | null, payload: IdentityPayload) =>
  id ? change("identity", id, payload) : add("identity", payload)

async function add(kind: keyof typeof kinds, payload: object): Promise<string> {
  const { type } = kinds[kind]
  const { userId } = useKeys.getState()
  const entry = { type, ...payload, createdAt: Date.now() }
  return put(kind, await sealEntry(userId, crypto.randomUUID(), entry))
}

/** Uses this passphrase of a key, or password of an identity, until the vault is locked. The vault doesn't get it. */
export const changeSecret = (kind: keyof typeof kinds, id: string, secret: string) =>
  change(kind, id, { [kinds[kind].secret]: secret }, false)

/** Puts the passphrase or password that the back end uses into the vault. */
export async function keepSecret(kind: keyof typeof kinds, id: string) {
  const { secret } = kinds[kind]
  const data = await call("vm_get_entry_data", { entryId: id, includeSensitive: true })
  await change(kind, id, { [secret]: data[secret] })
}

const change = async (kind: keyof typeof kinds, id: string, changes: object, keep = true) =>
  put(kind, await changeEntry(kind, useKeys.getState().userId, id, changes), keep)

/** Opens the entry before it's written: what can't be opened must not get into the database. Until the next start the
 *  back end uses the entry, also if it isn't kept. */
async function put(kind: keyof typeof kinds, encryptedEntry: SealedEntry, keep = true): Promise<string> {
  const { list, load } = kinds[kind]
  const summary = await call(load, { encryptedEntry })
  if (keep) await writeEntry(kind, useKeys.getState().userId, encryptedEntry)
  useKeys.setState((state) => ({ [list]: new Map(state[list]).set(summary.entryId, summary) }))
  return summary.entryId
}

export const deleteKey = (id: string) => remove("keys", id)
export const deleteIdentity = (id: string) => remove("identity", id)

async function remove(kind: keyof typeof kinds, id: string) {
  const { list } = kinds[kind]
  const { userId } = useKeys.getState()
  await deleteEntry(kind, userId, id)
  await call("vm_unload_entry", { entryId: id })
  useKeys.setState((state) => {
    const rest = new Map(state[list])
    rest.delete(id)
    return { [list]: rest }
  })
}
