import { create } from "zustand"

import { type EntrySummary, type SealedEntry, call } from "../backend"
import { deleteEntry, readEntries, readEntry, sealEntry, writeEntry } from "../vault/entries"

interface Keys {
  userId: string
  keys: ReadonlyMap<string, EntrySummary>
  identities: ReadonlyMap<string, EntrySummary>
  /** Entries that couldn't be opened, with the back end's reason. */
  unreadable: string[]
}

const nothing: Keys = { userId: "", keys: new Map(), identities: new Map(), unreadable: [] }

export const useKeys = create<Keys>(() => nothing)

/** Opens all keys and identities of a vault, and tells in the store what went wrong. */
export async function loadKeys(userId: string) {
  useKeys.setState({ ...nothing, userId }, true)
  const state = await openKeys(userId).catch((reason) => ({ unreadable: [String(reason)] }))
  if (useKeys.getState().userId === userId) useKeys.setState(state)
}

async function openKeys(userId: string): Promise<Partial<Keys>> {
  const [keyRows, identityRows] = await Promise.all([
    readEntries("keys", userId),
    readEntries("identity", userId),
  ])
  const [keys, identities] = await Promise.all([
    call("vm_load_key_entries", { encryptedEntries: keyRows }),
    call("vm_load_identity_entries", { encryptedEntries: identityRows }),
  ])
  const opened = (results: typeof keys) =>
    new Map(results.flatMap(({ entryId, metadata }) => (metadata ? [[entryId, metadata] as const] : [])))
  return {
    keys: opened(keys),
    identities: opened(identities),
    unreadable: [...keys, ...identities].flatMap(({ error }) => error ?? []),
  }
}

export const forgetKeys = () => useKeys.setState(nothing, true)

export const isSecurityKey = (key: EntrySummary) => key.keyType?.startsWith("sk-") ?? false

/** What a key's sealed entry says. */
export interface KeyPayload {
  label: string
  keyType: string
  publicKey: string
  fingerprint: string
  privateKey: string
  passphrase?: string | undefined
  originalPrivateKey?: string | null
  originalFormat?: string | null
  comment?: string | null
  certificate?: string | undefined
}

export interface IdentityPayload {
  label: string
  username: string
  /** An absent one leaves the stored one. */
  password?: string | null
  sshKeyId: string | null
  notes: string
}

export const addKey = (payload: KeyPayload) => save("keys", null, { type: "ssh-key", ...payload })
export const changeKey = (id: string, changes: Partial<KeyPayload>) => save("keys", id, changes)
export const saveIdentity = (id: string | null, payload: IdentityPayload) =>
  save("identity", id, id ? payload : { type: "identity", ...payload })

/** What differs between the two kinds of entries that the back end's vault manager holds. */
const kinds = {
  keys: { list: "keys", type: "ssh-key", load: "vm_load_key_entry" },
  identity: { list: "identities", type: "identity", load: "vm_load_identity_entry" },
} as const

async function save(kind: keyof typeof kinds, id: string | null, content: object): Promise<string> {
  const { list, type, load } = kinds[kind]
  const { userId } = useKeys.getState()
  const entryId = id ?? crypto.randomUUID()
  let encryptedEntry: SealedEntry
  if (id) {
    const old = await readEntry(kind, userId, id)
    const input = {
      ...old,
      entryId,
      entryType: type,
      updatesJson: JSON.stringify(content),
      expectedUserId: userId,
    }
    encryptedEntry = { ...old, ...(await call("vm_update_entry", { input })) }
    await writeEntry(kind, userId, encryptedEntry)
  } else {
    encryptedEntry = await sealEntry(kind, userId, entryId, { ...content, createdAt: Date.now() })
  }
  const summary = await call(load, { encryptedEntry })
  useKeys.setState((state) => ({ [list]: new Map(state[list]).set(entryId, summary) }))
  return entryId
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
