import { type ForwardSpec, type HostInfo, call } from "../../backend"
import {
  changeEntry,
  deleting,
  inTurn,
  readEntry,
  resealEntry,
  sealEntry,
  timeOfBirth,
  workspaceOf,
  writeEntries,
  writeEntry,
} from "../entries"
import { readHost, updateHost } from "./changeHost"
import { type Host, endpointOf, placed, putHosts, useHosts } from "./store"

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
  /** If it's missing, the host stays where it is. */
  folderId?: string | null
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
})

/** Returns the host's id. Without an id, creates a new host. */
export async function saveHost(id: string | null, draft: HostDraft): Promise<string> {
  const hostId = id ?? crypto.randomUUID()
  await saveHosts(new Map([[hostId, draft]]))
  return hostId
}

/** Saves several hosts by their ids, including new ones. If one can't be saved, the others still are, and the call
 *  rejects. Rejects if another vault is open when it's their turn. */
export const saveHosts = (drafts: ReadonlyMap<string, HostDraft>, userId = useHosts.getState().userId) =>
  inTurn(() => storeHosts(drafts, userId))

async function storeHosts(drafts: ReadonlyMap<string, HostDraft>, userId: string) {
  const { hosts } = useHosts.getState()
  const workspaces = new Map<string | null, Promise<string>>()
  const workspaceIn = (folderId: string | null) => {
    const found = workspaces.get(folderId) ?? workspaceOf(userId, folderId)
    workspaces.set(folderId, found)
    return found
  }

  const create = async (id: string, { folderId = null, ...draft }: HostDraft) => {
    const entry = await sealEntry(userId, id, { ...draft, schemaVersion: 1 }, workspaceIn(folderId))
    // An entry that can't be opened must not get into the database.
    const info = await call("host_load", { encryptedHost: entry })
    return { entry, folderId, open: async () => placed(info, { folderId }) }
  }
  const change = async (old: Host, { folderId = old.folderId, ...changes }: HostDraft) => {
    // The saved host key and system are those of the server at the old address.
    const moved = endpointOf(old) !== endpointOf(changes)
    const entry = await changeEntry("host", userId, old.id, {
      ...changes,
      ...(moved && { serverFingerprint: null, os: null }),
    })
    const open = async () => {
      await updateHost(old.id, { ...changes, ...(moved && { os: null }) })
      return placed((await readHost(old.id)).metadata, { ...old, folderId })
    }
    return { entry, folderId, open }
  }

  const results = await Promise.allSettled(
    [...drafts].map(([id, draft]) => {
      const old = hosts.get(id)
      const isLost = old?.passwordIdentityId && !isForPassword(draft, old)
      const whole = isLost ? { ...draft, password: draft.password ?? null, passwordIdentityId: null } : draft
      return old ? change(old, whole) : create(id, whole)
    }),
  )
  const sealed = results.flatMap((result) => (result.status === "fulfilled" ? result.value : []))
  const rows = sealed.map(({ entry, folderId }) => ({ kind: "host", entry, place: { folderId } }) as const)
  await writeEntries(userId, rows)
  putHosts(await Promise.all(sealed.map(({ open }) => open())))
  for (const result of results) if (result.status === "rejected") throw result.reason
}

/** Whether this way to sign in uses a host's saved password. That is the host's own, also for servers that require it
 *  besides a key, or the one that this host gets for an identity. The host's own stays while an identity is used. */
export const isForPassword = ({ authType, identityId }: HostDraft, { passwordIdentityId }: Host) =>
  (passwordIdentityId ?? null) === (authType === "identity" ? identityId : null)

/** Deletes hosts with their port forwards, which may be running, and with what agents may do on them. */
export async function deleteHosts(ids: readonly string[]) {
  const { userId, hosts } = useHosts.getState()
  const statements = ids.map((id) => deleting("host", userId, id))
  await inTurn(() => writeEntries(userId, [], statements))
  useHosts.setState(({ hosts }) => ({ hosts: new Map([...hosts].filter(([id]) => !ids.includes(id))) }))
  const ends = ids.flatMap((hostId) => [
    call("host_unload", { hostId }),
    call("agents_set_host_share", { hostId, share: null }),
    call("agents_set_host_blocked", { hostId, blocked: false }),
    ...(hosts.get(hostId)?.portForwards ?? []).map(({ id }) =>
      call("tunnel_stop", { hostEntryId: hostId, forwardId: id }),
    ),
  ])
  await Promise.all<unknown>(ends)
}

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
  const copy = { id, teamId: null, personalWorkspaceId, ...seal }
  const entry = await resealEntry(userId, copy, { createdAt: timeOfBirth() })
  const info = await call("host_load", { encryptedHost: entry })
  await writeEntry("host", userId, entry, { folderId })
  putHosts([placed(info, { folderId })])
  return id
}
