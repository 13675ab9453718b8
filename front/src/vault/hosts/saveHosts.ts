import { type ForwardSpec, type HostInfo, call } from "../../backend"
import { readEntry, timeOfBirth, workspaceOf, writeEntries } from "../entries"
import { changeHosts } from "./changeHost"
import { type Host, endpointOf, useHosts } from "./store"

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

/** Saves several hosts by their ids, including new ones: all of them, or none if that fails. Rejects if the vault of
 *  `userId` isn't open. */
export async function saveHosts(drafts: ReadonlyMap<string, HostDraft>, userId = useHosts.getState().userId) {
  const { hosts } = useHosts.getState()
  const workspaces = new Map<string | null, Promise<string>>()
  const workspaceIn = (folderId: string | null) => {
    const found = workspaces.get(folderId) ?? workspaceOf(userId, folderId)
    workspaces.set(folderId, found)
    return found
  }
  const changeFor = async ([id, { folderId, ...draft }]: [string, HostDraft]) => {
    const place = folderId === undefined ? {} : { folderId }
    const old = hosts.get(id)
    if (!old) {
      const members = { createdAt: timeOfBirth(), schemaVersion: 1, ...draft }
      return { id, place, members, personalWorkspaceId: await workspaceIn(folderId ?? null) }
    }
    const isLost = old.passwordIdentityId && !isForPassword(draft, old)
    // The saved host key and system are those of the server at the old address.
    const hasMoved = endpointOf(old) !== endpointOf(draft)
    const members = {
      ...draft,
      ...(isLost && { password: draft.password ?? null, passwordIdentityId: null }),
      ...(hasMoved && { serverFingerprint: null, os: null }),
    }
    return { id, place, members }
  }
  await changeHosts(await Promise.all([...drafts].map(changeFor)), userId)
}

/** Whether this way to sign in uses a host's saved password. That is the host's own, also for servers that require it
 *  besides a key, or the one that this host gets for an identity. The host's own stays while an identity is used. */
export const isForPassword = ({ authType, identityId }: HostDraft, { passwordIdentityId }: Host) =>
  (passwordIdentityId ?? null) === (authType === "identity" ? identityId : null)

/** Deletes hosts with their port forwards, which may be running, and with what agents may do on them. */
export async function deleteHosts(ids: readonly string[]) {
  const { userId, hosts } = useHosts.getState()
  await writeEntries(
    userId,
    ids.map((id) => ({ kind: "host", id, isDeleted: true })),
  )
  useHosts.setState(({ hosts }) => ({ hosts: new Map([...hosts].filter(([id]) => !ids.includes(id))) }))
  const ends = ids.flatMap((hostId) => [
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
  const members = { createdAt: timeOfBirth() }
  await changeHosts([{ id, personalWorkspaceId, seal, members, place: { folderId } }])
  return id
}
