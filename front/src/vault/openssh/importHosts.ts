import { call } from "../../backend"
import { workspaceOf } from "../entries"
import { type HostDraft, draftOf, saveHosts } from "../hosts/saveHosts"
import { type SignIn, signInWithKey } from "../hosts/signIn"
import { useHosts } from "../hosts/store"
import { changeKey, keepKey, keysOf, useKeys } from "../keys/store"
import { noteImport } from "./earlierImports"
import type { FoundHost, FoundKey, Plan } from "./plan"

/** Adds the key in a file to the vault, unless it's already there, and its new certificate. Returns the key's id in the
 *  vault. */
async function importKey(userId: string, key: FoundKey, passphrase: string | undefined): Promise<string> {
  const id = key.known?.entryId ?? (await addKey(userId, key, passphrase))
  if (key.certificate) await changeKey(id, { certificate: key.certificate })
  return id
}

async function addKey(userId: string, { path, name }: FoundKey, passphrase: string | undefined) {
  const { keys } = useKeys.getState()
  const { entry, fingerprint } = await call("ssh_config_seal_key", {
    input: {
      expectedUserId: userId,
      path,
      passphrase: passphrase || undefined,
      label: name,
      personalWorkspaceId: await workspaceOf(userId),
      schemaVersion: 1,
    },
  })
  const same = [...keys.values()].find((key) => key.fingerprint === fingerprint)
  return same?.entryId ?? keepKey(entry)
}

/** Imports the selected hosts and keys. Those that the vault already has are changed. Returns errors for keys that
 *  couldn't be read, by their paths. The hosts of those keys are imported anyway, and get the keys when the import is
 *  repeated. */
export async function importHosts(
  plan: Plan,
  wanted: { hosts: readonly FoundHost[]; keys: readonly FoundKey[] },
  passphrases: Readonly<Record<string, string>>,
): Promise<Record<string, string>> {
  const { userId } = useHosts.getState() // another vault may be open once a key has been read
  const errors: Record<string, string> = {}
  const keys = new Map<string, string>()
  for (const key of wanted.keys)
    await importKey(userId, key, passphrases[key.path]).then(
      (id) => keys.set(key.path, id),
      (reason) => (errors[key.path] = String(reason)),
    )

  /** Signs in with all of the host's keys that are in the vault by now. A host that was imported before keeps the keys
   *  that it still has. */
  const signIn = ({ keys: paths, known }: FoundHost): SignIn & Pick<HostDraft, "sshKeyIds"> => {
    const own = known ? keysOf(known).filter((id) => useKeys.getState().keys.has(id)) : []
    const ids = new Set([...own, ...paths.flatMap((path) => keys.get(path) ?? [])])
    if (!ids.size && !paths.some((path) => path in errors)) return { authType: "password" }
    const [first = null] = ids
    return { ...signInWithKey(first), ...(ids.size > 1 && { sshKeyIds: [...ids] }) }
  }
  const ids = new Map(plan.hosts.map(({ name, known }) => [name, known?.id ?? crypto.randomUUID()]))
  const newDraft = (host: FoundHost): HostDraft => ({
    ...(host.known ? draftOf(host.known) : { name: host.name, tags: [], folderId: null, ...signIn(host) }),
    host: host.hostname,
    port: host.port,
    username: host.username,
    jumpHostIds: host.jumpHosts.flatMap((name) => ids.get(name) ?? []),
    portForwards: [...(host.known?.portForwards ?? []), ...host.newForwards],
  })
  const drafts = new Map(wanted.hosts.map((host) => [ids.get(host.name)!, newDraft(host)]))
  for (const host of plan.hosts)
    if (host.known && host.needsKeys && host.keys.some((path) => keys.has(path)))
      drafts.set(host.known.id, { ...(drafts.get(host.known.id) ?? draftOf(host.known)), ...signIn(host) })
  await saveHosts(drafts, userId)
  const inVault = plan.hosts.filter(({ name, known }) => known || drafts.has(ids.get(name)!))
  const imported = wanted.keys.filter(({ path }) => keys.has(path))
  await noteImport(
    userId,
    plan.path,
    new Map(inVault.map((host) => [ids.get(host.name)!, host])),
    new Map(imported.map(({ fingerprint, path }) => [fingerprint ?? path, keys.get(path)!])),
  )
  return errors
}
