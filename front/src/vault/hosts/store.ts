import { create } from "zustand"

import {
  type FolderSummary,
  type ForwardSpec,
  type SshHostData,
  type HostInfo,
  type OsInfo,
  call,
} from "../../backend"
import {
  type Kind,
  type Row,
  type Unreadable,
  changeEntry,
  deleting,
  placeEntry,
  readEntries,
  readEntry,
  sealEntry,
  workspaceOf,
  writeEntries,
  writeEntry,
} from "../entries"
import { inOrder } from "./tree"

export interface Host extends HostInfo {
  folderId: string | null
  lastUsedAt: number | null
  /** The user typed its password when connecting, and didn't save it in the vault. */
  passwordTyped?: boolean
}

export interface Folder extends FolderSummary {
  parentId: string | null
}

interface Hosts {
  userId: string
  /** Sorted by name. */
  hosts: ReadonlyMap<string, Host>
  folders: ReadonlyMap<string, Folder>
  unreadable: readonly Unreadable[]
  /** Why the hosts couldn't be loaded. */
  error: string
  loading: boolean
}

const nothing: Hosts = {
  userId: "",
  hosts: new Map(),
  folders: new Map(),
  unreadable: [],
  error: "",
  loading: true,
}

export const useHosts = create<Hosts>(() => nothing)

/** Loads all hosts of a vault into the store, with any errors. The hosts that were loaded before stay until then. */
export async function loadHosts(userId: string) {
  if (useHosts.getState().userId !== userId) useHosts.setState({ ...nothing, userId }, true)
  const state = await openHosts(userId).catch((reason) => ({ error: String(reason) }))
  if (useHosts.getState().userId === userId) useHosts.setState({ ...state, loading: false })
}

async function openHosts(userId: string): Promise<Partial<Hosts>> {
  const [folderRows, hostRows, known] = await Promise.all([
    readEntries("folder", userId),
    readEntries("host", userId),
    call("host_list_cached"),
  ])
  // The back end may know more than the row contains, such as a typed password that wasn't saved.
  const infos = new Map(known.map((info) => [info.id, info]))
  const [folders, loaded] = await Promise.all([
    openFolders(folderRows),
    Promise.allSettled(hostRows.map((row) => infos.get(row.id) ?? call("host_load", { encryptedHost: row }))),
  ])
  const hosts = loaded.flatMap((result, index) =>
    result.status === "fulfilled" ? placed(result.value, hostRows[index]!) : [],
  )
  return {
    folders: new Map(
      folders.opened.map((folder, index) => [
        folder.id,
        { ...folder, parentId: folderRows[index]!.parentId ?? null },
      ]),
    ),
    hosts: inOrder(hosts),
    unreadable: [...folders.unreadable, ...unreadableOf("host", hostRows, loaded)],
    error: "",
  }
}

const unreadableOf = (kind: Kind, rows: Row[], results: PromiseSettledResult<unknown>[]): Unreadable[] =>
  results.flatMap((result, index) =>
    result.status === "rejected" ? { kind, id: rows[index]!.id, reason: String(result.reason) } : [],
  )

/** Opens the folders. One that can't be opened keeps its place and its content. */
async function openFolders(rows: Row[]): Promise<{ opened: FolderSummary[]; unreadable: Unreadable[] }> {
  const all = await call("folder_decrypt_batch", { encryptedEntries: rows }).catch(() => null)
  if (all) return { opened: all, unreadable: [] }
  const each = await Promise.allSettled(rows.map((row) => call("folder_decrypt", { encryptedEntry: row })))
  return {
    opened: each.map((result, index) =>
      result.status === "fulfilled"
        ? result.value
        : { id: rows[index]!.id, name: "Unreadable folder", createdAt: 0 },
    ),
    unreadable: unreadableOf("folder", rows, each),
  }
}

export const forgetHosts = () => useHosts.setState(nothing, true)

const placed = (info: HostInfo, row: Pick<Row, "folderId" | "lastUsedAt">): Host => ({
  ...info,
  folderId: row.folderId ?? null,
  lastUsedAt: row.lastUsedAt ?? null,
  passwordTyped: useHosts.getState().hosts.get(info.id)?.passwordTyped ?? false,
})

/** The members of a host that its editor changes. Without a password or notes, the stored ones stay. Null deletes the
 *  stored password. */
export interface HostDraft {
  name: string
  host: string
  port: number
  username: string
  authType: HostInfo["authType"]
  password?: string | null | undefined
  sshKeyId?: string | null
  /** All keys that the host may accept, beginning with `sshKeyId`. The first sign-in finds the right one. */
  sshKeyIds?: string[]
  identityId?: string | null
  fido2KeyId?: string | null
  jumpHostIds: string[]
  portForwards?: ForwardSpec[]
  tags: string[]
  notes?: string
  folderId: string | null
}

/** Returns the draft that an editor starts with. Missing members are changed elsewhere. */
export const draftOf = ({
  sshKeyId,
  identityId,
  fido2KeyId,
  jumpHostIds,
  tags,
  ...host
}: Host): HostDraft => ({
  name: host.name,
  host: host.host,
  port: host.port,
  username: host.username,
  authType: host.authType,
  sshKeyId: sshKeyId ?? null,
  identityId: identityId ?? null,
  fido2KeyId: fido2KeyId ?? null,
  jumpHostIds: jumpHostIds ?? [],
  tags: tags ?? [],
  folderId: host.folderId,
})

/** Returns the host's id. Without an id, creates a new host. */
export async function saveHost(id: string | null, draft: HostDraft): Promise<string> {
  const hostId = id ?? crypto.randomUUID()
  await saveHosts(new Map([[hostId, draft]]))
  return hostId
}

/** Saves several hosts by their ids, including new ones. If one can't be saved, the others still are, and the call
 *  rejects. */
export const saveHosts = (drafts: ReadonlyMap<string, HostDraft>) => inTurn(() => storeHosts(drafts))

async function storeHosts(drafts: ReadonlyMap<string, HostDraft>) {
  const { userId, hosts } = useHosts.getState()
  const workspaces = new Map<string | null, Promise<string>>()
  const workspaceIn = (folderId: string | null) => {
    const found = workspaces.get(folderId) ?? workspaceOf(userId, folderId)
    workspaces.set(folderId, found)
    return found
  }
  const seal = async ([id, { folderId, ...draft }]: [string, HostDraft]) => {
    const old = hosts.get(id)
    const changes = { ...draft, ...(signsInWithEntry(draft) && { password: null }) }
    if (old) {
      // The saved host key belongs to the server at the old address.
      const moved = endpointOf(old) !== endpointOf(draft) && { serverFingerprint: null }
      return {
        folderId,
        changes,
        entry: await changeEntry("host", userId, id, { ...changes, ...moved }),
        info: null,
      }
    }
    const payload = { ...changes, createdAt: Date.now(), schemaVersion: 1 }
    const entry = await sealEntry(userId, id, payload, workspaceIn(folderId))
    // An entry that can't be opened must not get into the database.
    return { folderId, changes, entry, info: await call("host_load", { encryptedHost: entry }) }
  }
  const sealed = await Promise.allSettled([...drafts].map(seal))
  const stored = sealed.flatMap((result) => (result.status === "fulfilled" ? result.value : []))
  const rows = stored.map(({ entry, folderId }) => ({ kind: "host", entry, place: { folderId } }) as const)
  await writeEntries(userId, rows)

  const show = async ({ entry: { id }, folderId, changes, info }: (typeof stored)[number]): Promise<Host> => {
    if (info) return placed(info, { folderId })
    await updateHost(id, changes)
    const host = placed((await readHost(id)).metadata, { ...hosts.get(id), folderId })
    return changes.password === undefined ? host : { ...host, passwordTyped: false }
  }
  putHosts(await Promise.all(stored.map(show)))
  for (const result of sealed) if (result.status === "rejected") throw result.reason
}

const signsInWithEntry = ({ authType }: Pick<HostDraft, "authType">) =>
  authType !== "password" && authType !== "none"

export const endpointOf = ({ host, port }: Pick<HostDraft, "host" | "port">) =>
  `${host.trim().toLowerCase()}:${port}`

/** Changes a host in the back end's memory, which may contain more than the vault: see `changeStored`. Returns the
 *  whole host from memory, sealed. */
async function updateHost(hostId: string, changes: object) {
  const { personalWorkspaceId } = await readEntry("host", useHosts.getState().userId, hostId)
  return call("host_update_and_encrypt", {
    hostId,
    updatesJson: JSON.stringify(changes),
    personalWorkspaceId,
  })
}

export async function deleteHosts(ids: readonly string[]) {
  const { userId } = useHosts.getState()
  await writeEntries(
    userId,
    [],
    ids.map((id) => deleting("host", userId, id)),
  )
  await Promise.all(ids.map((hostId) => call("host_unload", { hostId })))
  useHosts.setState(({ hosts }) => ({ hosts: new Map([...hosts].filter(([id]) => !ids.includes(id))) }))
}

export const readHost = (hostId: string): Promise<SshHostData> =>
  call("host_get_data", { hostId, includePassword: false })

export async function hostUsed(id: string) {
  const { userId, hosts } = useHosts.getState()
  const host = hosts.get(id)
  if (!host) return
  const lastUsedAt = Date.now()
  putHosts([{ ...host, lastUsedAt }])
  await placeEntry("host", userId, id, { lastUsedAt })
}

let changes: Promise<unknown> = Promise.resolve()

/** Runs changes to stored hosts one after the other. A connection reports several facts at the same time, and each
 *  change has to start from the result of the one before. */
export function inTurn(change: () => Promise<unknown>): Promise<unknown> {
  return (changes = changes.catch(() => {}).then(change))
}

/** Changes a host in the vault only. The back end's memory may have a password that the user didn't want to save. */
function changeStored(hostId: string, changes: object) {
  const { userId } = useHosts.getState()
  return inTurn(async () => writeEntry("host", userId, await changeEntry("host", userId, hostId, changes)))
}

/** Saves the host key that a connection has accepted, for the next start. */
export const keepHostKey = (hostId: string, serverFingerprint: string) =>
  changeStored(hostId, { serverFingerprint })

/** Signs in to a host with this key from now on. */
export async function keepHostSignInKey(hostId: string, sshKeyId: string) {
  await changeStored(hostId, { sshKeyId })
  await updateHost(hostId, { sshKeyId })
  putHosts([{ ...useHosts.getState().hosts.get(hostId)!, sshKeyId }])
}

/** Deletes the host key from a host's entry in the vault. */
export const clearHostKey = (hostId: string) => changeStored(hostId, { serverFingerprint: null })

/** Saves members of a host that its editor doesn't change. */
async function saveWithHost(hostId: string, change: Pick<HostInfo, "portForwards" | "os">) {
  await changeStored(hostId, change)
  await updateHost(hostId, change)
  putHosts([{ ...useHosts.getState().hosts.get(hostId)!, ...change }])
}

export const saveForwards = (hostId: string, portForwards: ForwardSpec[]) =>
  saveWithHost(hostId, { portForwards })
export const saveSystem = (hostId: string, os: OsInfo) => saveWithHost(hostId, { os })

/** Copies a host as the vault has it, and returns the id of the copy. */
export async function duplicateHost(hostId: string): Promise<string> {
  const { userId } = useHosts.getState()
  const { folderId = null, ...row } = await readEntry("host", userId, hostId)
  const personalWorkspaceId = row.personalWorkspaceId ?? userId
  const id = crypto.randomUUID()
  const seal = await call("vm_reencrypt_entry", {
    input: {
      ...row,
      sourceEntryId: hostId,
      newEntryId: id,
      copyTitleStyle: "copySuffix",
      expectedUserId: userId,
      sourcePersonalWorkspaceId: personalWorkspaceId,
      targetPersonalWorkspaceId: personalWorkspaceId,
    },
  })
  const entry = { id, teamId: null, personalWorkspaceId, ...seal }
  const info = await call("host_load", { encryptedHost: entry })
  await writeEntry("host", userId, entry, { folderId })
  putHosts([placed(info, { folderId })])
  return id
}

/** Signs in to a host with this password until the vault is locked, without saving it in the vault. */
export async function changeHostPassword(hostId: string, password: string) {
  await updateHost(hostId, { password })
  const host = useHosts.getState().hosts.get(hostId)!
  putHosts([{ ...host, passwordLength: password.length, passwordTyped: true }])
}

/** Saves the password that the back end signs in with in the vault. */
export async function keepHostPassword(hostId: string) {
  const { userId } = useHosts.getState()
  await inTurn(async () => writeEntry("host", userId, await updateHost(hostId, {})))
  putHosts([{ ...useHosts.getState().hosts.get(hostId)!, passwordTyped: false }])
}

function putHosts(changed: Host[]) {
  useHosts.setState(({ hosts }) => {
    const all = new Map(hosts)
    for (const host of changed) all.set(host.id, host)
    return { hosts: inOrder(all.values()) }
  })
}
