import { type ForwardSpec, type HostInfo, type OsInfo, type SshHostData, call } from "../../backend"
import { changeEntry, inTurn, placeEntry, readEntry, writeEntry } from "../entries"
import { putHosts, useHosts } from "./store"

// A host exists twice: sealed in the vault, and open in the back end's memory. Most changes are made in both.

async function store(hostId: string, changes: object) {
  const { userId } = useHosts.getState()
  await writeEntry("host", userId, await changeEntry("host", userId, hostId, changes))
}

/** Changes what only the vault keeps, or what the back end has already changed in its memory. */
const changeStored = (hostId: string, changes: object) => inTurn(() => store(hostId, changes))

/** Changes a host in the vault and in the back end's memory. */
const changeBoth = (hostId: string, changes: object) =>
  inTurn(async () => {
    await store(hostId, changes)
    await updateHost(hostId, changes)
  })

/** Changes a host in the back end's memory. Returns the whole host from there, sealed. */
export async function updateHost(hostId: string, changes: object) {
  const { personalWorkspaceId } = await readEntry("host", useHosts.getState().userId, hostId)
  return call("host_update_and_encrypt", {
    hostId,
    updatesJson: JSON.stringify(changes),
    personalWorkspaceId,
  })
}

export const readHost = (hostId: string): Promise<SshHostData> =>
  call("host_get_data", { hostId, includePassword: false })

/** Saves the host key that a connection has accepted, for the next start, and the jump hosts behind which it was seen:
 *  behind others, the same address is another server. */
export const keepHostKey = (hostId: string, serverFingerprint: string, fingerprintWay = "") =>
  changeStored(hostId, { serverFingerprint, fingerprintWay })

/** Signs in to a host with this key from now on. */
export async function keepHostSignInKey(hostId: string, sshKeyId: string) {
  await changeBoth(hostId, { sshKeyId })
  putHosts([{ ...useHosts.getState().hosts.get(hostId)!, sshKeyId }])
}

/** Deletes the host key from a host's entry in the vault. */
export const clearHostKey = (hostId: string) => changeStored(hostId, { serverFingerprint: null })

/** Saves members of a host that its editor doesn't change. */
async function saveWithHost(hostId: string, change: Pick<HostInfo, "portForwards" | "os">) {
  await changeBoth(hostId, change)
  putHosts([{ ...useHosts.getState().hosts.get(hostId)!, ...change }])
}

export const saveForwards = (hostId: string, portForwards: ForwardSpec[]) =>
  saveWithHost(hostId, { portForwards })
export const saveSystem = (hostId: string, os: OsInfo) => saveWithHost(hostId, { os })

/** Saves a password with a host: that of its own user, or of an identity on this host alone. */
export async function saveHostPassword(hostId: string, passwordIdentityId: string | null, password: string) {
  await changeBoth(hostId, { password, passwordIdentityId })
  const { passwordIdentityId: _former, ...host } = useHosts.getState().hosts.get(hostId)!
  putHosts([{ ...host, passwordLength: password.length, ...(passwordIdentityId && { passwordIdentityId }) }])
}

export async function hostUsed(id: string) {
  const { userId, hosts } = useHosts.getState()
  const host = hosts.get(id)
  if (!host) return
  const lastUsedAt = Date.now()
  putHosts([{ ...host, lastUsedAt }])
  await placeEntry("host", userId, id, { lastUsedAt })
}
