import { type ForwardSpec, type OsInfo, type SshHostData, call } from "../../backend"
import { type Change, writeEntries } from "../entries"
import { placed, putHosts, useHosts } from "./store"

/** Creates or changes hosts: all of them, or none if that fails. Rejects if the vault of `userId` isn't open. */
export async function changeHosts(
  changes: readonly Omit<Change, "kind">[],
  userId = useHosts.getState().userId,
) {
  await writeEntries(
    userId,
    changes.map((change) => ({ ...change, kind: "host" })),
  )
  const infos = await Promise.all(changes.map(({ id }) => readHost(id)))
  const { hosts } = useHosts.getState()
  putHosts(
    infos.map(({ metadata }, index) =>
      placed(metadata, { ...hosts.get(metadata.id), ...changes[index]!.place }),
    ),
  )
}

const changeHost = (id: string, members: object) => changeHosts([{ id, members }])

export const readHost = (hostId: string): Promise<SshHostData> =>
  call("host_get_data", { hostId, includePassword: false })

/** Saves the host key that a connection has accepted, for the next start, and the jump hosts behind which it was seen:
 *  behind others, the same address is another server. */
export const keepHostKey = (hostId: string, serverFingerprint: string, fingerprintWay = "") =>
  changeHost(hostId, { serverFingerprint, fingerprintWay })

/** Signs in to a host with this key from now on. */
export const keepHostSignInKey = (hostId: string, sshKeyId: string) => changeHost(hostId, { sshKeyId })

export const saveForwards = (hostId: string, portForwards: ForwardSpec[]) =>
  changeHost(hostId, { portForwards })
export const saveSystem = (hostId: string, os: OsInfo) => changeHost(hostId, { os })

/** Saves a password with a host: that of its own user, or of an identity on this host alone. */
export const saveHostPassword = (hostId: string, passwordIdentityId: string | null, password: string) =>
  changeHost(hostId, { password, passwordIdentityId })

export async function hostUsed(id: string) {
  if (useHosts.getState().hosts.has(id)) await changeHosts([{ id, place: { lastUsedAt: Date.now() } }])
}
