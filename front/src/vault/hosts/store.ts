import { create } from "zustand"

import {
  type Folder as FolderInfo,
  type ForwardSpec,
  type HostData,
  type HostInfo,
  type OsInfo,
  call,
} from "../../backend"
import {
  type Kind,
  type Row,
  type Unreadable,
  changeEntry,
  deleteEntry,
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
  /** Its password was typed when it was asked for, and isn't in the vault. */
  passwordTyped?: boolean
}

export interface Folder extends FolderInfo {
  parentId: string | null
}

interface Hosts {
  userId: string
  /** In the order of their names. */
  hosts: ReadonlyMap<string, Host>
  folders: ReadonlyMap<string, Folder>
  unreadable: readonly Unreadable[]
  /** Why nothing could be read. */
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

/** Opens all hosts of a vault, and tells in the store what went wrong. What is there stays until then. */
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
  // What the back end knows already may be more than the row says: a password that was typed for today.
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

/** One that can't be opened keeps its place, and what is in it. */
async function openFolders(rows: Row[]): Promise<{ opened: FolderInfo[]; unreadable: Unreadable[] }> {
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

/** What the editor changes of a host. An absent password, or absent notes, leave the stored ones; null removes it. */
export interface HostDraft {
  name: string
  host: string
  port: number
  username: string
  authType: HostInfo["authType"]
  password?: string | null | undefined
  sshKeyId?: string | null
  /** All keys that may be the right one, that above in front. The first sign-in finds out. */
  sshKeyIds?: string[]
  identityId?: string | null
  fido2KeyId?: string | null
  jumpHostIds: string[]
  portForwards?: ForwardSpec[]
  tags: string[]
  notes?: string
  folderId: string | null
}

/** What an editor begins with. Its other members are changed elsewhere. */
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

/** Gives the id of the host, which is new without one. */
export async function saveHost(id: string | null, draft: HostDraft): Promise<string> {
  const hostId = id ?? crypto.randomUUID()
  await saveHosts(new Map([[hostId, draft]]))
  return hostId
}

/** Saves many hosts at once, new ones too, by their ids. If one can't be, the others are all the same. */
export async function saveHosts(drafts: ReadonlyMap<string, HostDraft>) {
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
      // The host key was that of another server.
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
    // What can't be opened must not get into the database.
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

/** Changes what the back end knows of a host, which may be more than the vault has: see `changeStored`. Gives all that
 *  it knows now, sealed. */
async function updateHost(hostId: string, changes: object) {
  const { personalWorkspaceId } = await readEntry("host", useHosts.getState().userId, hostId)
  return call("host_update_and_encrypt", {
    hostId,
    updatesJson: JSON.stringify(changes),
    personalWorkspaceId,
  })
}

export async function deleteHost(id: string) {
  const { userId } = useHosts.getState()
  await deleteEntry("host", userId, id)
  await call("host_unload", { hostId: id })
  useHosts.setState(({ hosts }) => {
    const rest = new Map(hosts)
    rest.delete(id)
    return { hosts: rest }
  })
}

export const readHost = (hostId: string): Promise<HostData> =>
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

/** Runs changes to what is stored one after the other. What a connection tells of a host comes at once, and each change
 *  begins with what the one before has left. */
export function inTurn(change: () => Promise<unknown>): Promise<unknown> {
  return (changes = changes.catch(() => {}).then(change))
}

/** Changes what the vault says of a host, and nothing of what the back end knows of it: a password may be meant for
 *  today only. */
function changeStored(hostId: string, changes: object) {
  const { userId } = useHosts.getState()
  return inTurn(async () => writeEntry("host", userId, await changeEntry("host", userId, hostId, changes)))
}

/** Keeps the host key that the back end has met, for the next start. */
export const keepHostKey = (hostId: string, serverFingerprint: string) =>
  changeStored(hostId, { serverFingerprint })

/** Signs in to a host with this key from now on. */
export async function keepHostSignInKey(hostId: string, sshKeyId: string) {
  await changeStored(hostId, { sshKeyId })
  await updateHost(hostId, { sshKeyId })
  putHosts([{ ...useHosts.getState().hosts.get(hostId)!, sshKeyId }])
}

/** Takes the host key out of what the vault says of a host. */
export const clearHostKey = (hostId: string) => changeStored(hostId, { serverFingerprint: null })

/** Saves what a host has beside the fields of its editor. */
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

/** Signs in to a host with this password until the vault is locked. The vault doesn't get it. */
export async function changeHostPassword(hostId: string, password: string) {
  await updateHost(hostId, { password })
  const host = useHosts.getState().hosts.get(hostId)!
  putHosts([{ ...host, passwordLength: password.length, passwordTyped: true }])
}

/** Puts the password that the back end signs in with into the vault. */
export async function keepHostPassword(hostId: string) {
  const { userId, hosts } = useHosts.getState()
  await writeEntry("host", userId, await updateHost(hostId, {}))
  putHosts([{ ...hosts.get(hostId)!, passwordTyped: false }])
}

function putHosts(changed: Host[]) {
  useHosts.setState(({ hosts }) => {
    const all = new Map(hosts)
    for (const host of changed) all.set(host.id, host)
    return { hosts: inOrder(all.values()) }
  })
}
