import {
  type BackupImport,
  type EntrySummary,
  type HostInfo,
  type ParkedType,
  type SealedEntry,
  call,
} from "../../backend"
import { type Change, type Kind, timeOfBirth, workspaceOf, writeEntries } from "../entries"
import { writingHostKey } from "../hosts/hostKeys"
import { wayOf } from "../hosts/route"
import { endpointOf, loadHosts, useHosts } from "../hosts/store"
import { group } from "../hosts/tree"
import { loadKeys, useKeys } from "../keys/store"

export interface OpenBackup extends BackupImport {
  /** The workspace that its entries are sealed for. */
  personalWorkspaceId: string
  /** The ids of items that the vault already has, by their ids in the backup. */
  known: ReadonlyMap<string, string>
}

type Imported = BackupImport["entries"][number]

/** Opens a backup. Nothing of it is stored yet. */
export async function readBackup(userId: string, path: string, password: string): Promise<OpenBackup> {
  const personalWorkspaceId = await workspaceOf(userId)
  const input = { expectedUserId: userId, path, password, personalWorkspaceId }
  const backup = await call("vault_backup_import", { input })
  return { ...backup, personalWorkspaceId, known: await findKnown(backup) }
}

/** What differs between the kinds of entries: the table, and the name that `inspect_parked_payload` has for them. */
const kinds = {
  host: { table: "host", inspected: "host" },
  "ssh-key": { table: "keys", inspected: "vault_key" },
  identity: { table: "identity", inspected: "identity" },
} as const satisfies Record<Imported["kind"], { table: Kind; inspected: ParkedType }>

/** Opens an entry that isn't stored. Returns null if it can't be opened: backups also contain entries that the vault
 *  couldn't read. */
const inspect = ({ id, kind, ...seal }: Imported): Promise<HostInfo | EntrySummary | null> =>
  call("inspect_parked_payload", {
    entityType: kinds[kind].inspected,
    entityId: id,
    payload: JSON.stringify(seal),
  }).then(
    ({ data }) => data.metadata as HostInfo | EntrySummary,
    () => null,
  )

/** What two equal entries have in common, the surest first. */
const comparisons = ["unchanged", "moved", "changed", "addedAgain"] as const

/** An entry with a text for each comparison. */
type Item = { id: string } & Record<(typeof comparisons)[number], string>

/** Each entry has a creation time of its own, which it keeps when it's changed or restored. Only hosts that earlier
 *  releases imported together share theirs. */
function itemOf(
  entry: HostInfo | EntrySummary,
  hosts: ReadonlyMap<string, HostInfo>,
  folderId?: string | null,
): Item {
  const isHost = "host" in entry
  const id = isHost ? entry.id : entry.entryId
  const birth = [isHost ? "host" : entry.entryType, entry.createdAt]
  const sign = isHost ? [entry.name, entry.username, endpointOf(entry)] : [entry.label, entry.username]
  const place = [folderId, isHost && wayOf(id, hosts)]
  const text = JSON.stringify
  return {
    id,
    unchanged: text([birth, sign, place]),
    moved: text([birth, sign]),
    changed: text(birth),
    // Identities with the same name and user can have different passwords.
    addedAgain: isHost ? text([sign, place]) : (entry.fingerprint ?? id),
  }
}

async function findKnown({ entries, folders }: BackupImport) {
  const { hosts, folders: ours } = useHosts.getState()
  const { keys, identities } = useKeys.getState()

  const known = new Map<string, string>()
  for (const { id, name, parentId } of folders) {
    const place = parentId && known.get(parentId)
    if (parentId && !place) continue
    const same = [...ours.values()].find((folder) => folder.name === name && folder.parentId === place)
    if (same) known.set(id, same.id)
  }

  const items = [...hosts.values(), ...keys.values(), ...identities.values()].map((entry) =>
    itemOf(entry, hosts, "host" in entry ? entry.folderId : null),
  )
  if (!items.length) return known
  const inspected = await Promise.all(entries.map(inspect))
  const theirHosts = new Map(
    inspected.flatMap((entry) => (entry && "host" in entry ? [[entry.id, entry]] : [])),
  )
  const theirs = inspected.flatMap((entry, index) => {
    const { folderId } = entries[index]!
    return entry ? itemOf(entry, theirHosts, known.get(folderId ?? "") ?? folderId) : []
  })
  for (const by of comparisons) {
    const taken = new Set(known.values())
    const groups = group(
      items.filter(({ id }) => !taken.has(id)),
      (item) => item[by],
    )
    const unknown = theirs.filter(({ id }) => !known.has(id))
    for (const [text, equal] of group(unknown, (item) => item[by])) {
      const ours = groups.get(text) ?? []
      // If the vault has as many, none is missing. But of several changed hosts, each could be any other.
      if (ours.length >= equal.length && (by !== "changed" || ours.length === 1))
        equal.forEach(({ id }, index) => known.set(id, ours[index]!.id))
    }
  }

  // A folder that was renamed or moved still has most of its content.
  const placeNow = (id: string) => hosts.get(id)?.folderId ?? ours.get(id)?.parentId
  const contents = group([...entries, ...folders], (item) =>
    "folderId" in item ? item.folderId : item.parentId,
  )
  for (const { id } of [...folders].reverse()) {
    if (known.has(id)) continue // inner ones first, as they are content too
    const content = (contents.get(id) ?? []).flatMap((item) => known.get(item.id) ?? [])
    for (const [place, there] of group(content, placeNow))
      if (place && there.length > content.length / 2 && ![...known.values()].includes(place))
        known.set(id, place)
  }
  return known
}

/** Adds a backup's items to the vault: all of them, or none if that fails. With `skipKnown`, leaves out items that the
 *  vault already has, and the others refer to those. The vault's items get back what they referred to, if it had been
 *  deleted and is restored. */
export const restore = (userId: string, backup: OpenBackup, skipKnown: boolean) =>
  add(userId, backup, skipKnown).then(() => Promise.all([loadHosts(userId), loadKeys(userId)]))

async function add(userId: string, backup: OpenBackup, skipKnown: boolean) {
  const { folders, fingerprints, personalWorkspaceId } = backup
  const known: OpenBackup["known"] = skipKnown ? backup.known : new Map()
  const ours = <Id extends string | null>(id: Id) => known.get(id ?? "") ?? id
  const isNew = ({ id }: { id: string }) => !known.has(id)

  const entryRow = async (imported: Imported): Promise<Change> => {
    const { id, kind, favorite, folder, folderId, sortOrder, label: _, fromTeam: __, ...seal } = imported
    const isCopy = !skipKnown && backup.known.has(id)
    const members = isCopy
      ? { createdAt: timeOfBirth() }
      : known.size
        ? replacing(await referencesIn({ ...imported, teamId: null, personalWorkspaceId }), known)
        : {}
    return {
      ...{ kind: kinds[kind].table, id, personalWorkspaceId, seal },
      // Without changes, an entry that can't be opened is stored, too.
      ...(Object.keys(members).length && { members }),
      place: {
        favorite: Number(favorite),
        ...(kind === "host"
          ? { folderId: ours(folderId), sortOrder: sortOrder ?? 0 }
          : { folder: ours(folder) }),
      },
    }
  }
  const linkAgain = async (imported: Imported): Promise<Change[]> => {
    const id = known.get(imported.id)
    if (!id || imported.kind === "ssh-key") return []
    // It may have been deleted since the backup was opened.
    const now: References =
      imported.kind === "host"
        ? (useHosts.getState().hosts.get(id) ?? {})
        : await call("vm_get_entry_data", { entryId: id, includeSensitive: false }).catch(() => ({}))
    const then = await referencesIn({ ...imported, teamId: null, personalWorkspaceId })
    const members = linksAgain(now, then, (id) => !known.has(id))
    return Object.keys(members).length ? [{ kind: kinds[imported.kind].table, id, members }] : []
  }
  const folderRow = ({ id, name, parentId, favorite, sortOrder }: (typeof folders)[number]): Change => ({
    ...{ kind: "folder", id, personalWorkspaceId },
    members: { createdAt: timeOfBirth(), name, schemaVersion: 1 },
    place: { parentId: ours(parentId), favorite: Number(favorite), sortOrder: sortOrder ?? 0 },
  })
  const rows = await Promise.all([
    ...backup.entries.filter(isNew).map(entryRow),
    ...folders.filter(isNew).map(folderRow),
  ])
  const linked = (await Promise.all(backup.entries.map(linkAgain))).flat()
  // Deleting a folder moved its hosts up. They return to it.
  const parents = new Map(folders.filter(isNew).map(({ id, parentId }) => [id, ours(parentId)]))
  const returning = backup.entries.flatMap(({ id, folderId }): Change[] => {
    const host = useHosts.getState().hosts.get(known.get(id) ?? "")
    return host && folderId && parents.has(folderId) && host.folderId === parents.get(folderId)
      ? [{ kind: "host", id: host.id, place: { folderId } }]
      : []
  })
  // Host keys that are already known stay as they are.
  const hostKeys = fingerprints.map((key) =>
    writingHostKey(userId, { ...key, hostEntryId: ours(key.hostEntryId) }),
  )
  await call("cache_execute_sql_batch", { statements: await Promise.all(hostKeys) })
  await writeEntries(userId, [...rows, ...linked, ...returning])
}

/** The members of hosts and identities that refer to other entries. */
type References = Pick<HostInfo, (typeof single)[number] | (typeof lists)[number]>
const single = ["sshKeyId", "identityId", "fido2KeyId", "passwordIdentityId"] as const
const lists = ["jumpHostIds", "sshKeyIds"] as const

/** Returns the references that change if these ids are replaced. */
function replacing(references: References, ids: ReadonlyMap<string, string>): References {
  const changes: References = {}
  for (const member of single) {
    const id = ids.get(references[member] ?? "")
    if (id) changes[member] = id
  }
  for (const member of lists)
    if (references[member]?.some((id) => ids.has(id)))
      changes[member] = references[member].map((id) => ids.get(id) ?? id)
  return changes
}

/** Returns the references of an entry that isn't stored. */
async function referencesIn(entry: Imported & SealedEntry): Promise<References> {
  if (entry.kind !== "identity") return ((await inspect(entry)) as HostInfo | null) ?? {} // keys refer to nothing
  const { id: entryId } = entry
  const isOpen = await call("vm_load_identity_entry", { encryptedEntry: entry }).catch(() => null)
  if (!isOpen) return {}
  const data = await call("vm_get_entry_data", { entryId, includeSensitive: false })
  await call("vm_unload_entry", { entryId })
  return data
}

/** Returns the changes that replace an item's references to deleted entries by those that it has in the backup, as far as
 *  these are restored. */
function linksAgain(now: References, then: References, isRestored: (id: string) => boolean): References {
  const { hosts } = useHosts.getState()
  const { keys, identities } = useKeys.getState()
  const again = new Map<string, string>()
  const pair = (id?: string | null, former?: string | null) => {
    const isThere = !id || hosts.has(id) || keys.has(id) || identities.has(id)
    if (!isThere && former && isRestored(former)) again.set(id, former)
  }
  for (const member of single) pair(now[member], then[member])
  for (const member of lists)
    if (now[member]?.length === then[member]?.length)
      now[member]?.forEach((id, index) => pair(id, then[member]![index]))
  return replacing(now, again)
}
