import { type EntrySummary, call } from "../../backend"
import { ask } from "../../ui/questions"
import { hostsThat, namesOf } from "../hosts/remove"
import type { Host } from "../hosts/store"
import { deleteIdentity, deleteKey, missingFrom, useKeys } from "./store"

async function sure({ label }: EntrySummary, hosts: Host[]) {
  const text = hosts.length ? `You won’t be able to sign in to ${namesOf(hosts)} anymore.` : undefined
  return ask({ title: `Delete ${label}?`, text, yes: "Delete" })
}

/** Asks before deleting a key, and lists the hosts that use it, directly or through identities. */
export async function removeKey(key: EntrySummary, done: () => unknown) {
  const { entryId } = key
  const { identities, keys } = useKeys.getState()
  const holding = await Promise.all(
    [...identities.keys()].map(async (id) => {
      const { sshKeyId } = await call("vm_get_entry_data", { entryId: id, includeSensitive: false })
      return sshKeyId === entryId ? id : null
    }),
  )
  const others = new Map(keys)
  others.delete(entryId)
  const hosts = hostsThat(
    (host) =>
      (!missingFrom(host) && !!missingFrom(host, { identities, keys: others })) ||
      (host.authType === "identity" && holding.includes(host.identityId ?? "")),
  )
  if (!(await sure(key, hosts))) return
  await deleteKey(entryId)
  done()
}

export async function removeIdentity(identity: EntrySummary, done: () => unknown) {
  const { entryId } = identity
  const hosts = hostsThat(({ identityId }) => identityId === entryId)
  if (!(await sure(identity, hosts))) return
  await deleteIdentity(entryId)
  done()
}
