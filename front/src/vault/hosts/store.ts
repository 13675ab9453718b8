import { create } from "zustand"

import { type FolderSummary, type HostInfo, call } from "../../backend"
import { type Kind, type Row, type Unreadable, readEntries } from "../entries"
import { inOrder } from "./tree"

export interface Host extends HostInfo {
  folderId: string | null
  lastUsedAt: number | null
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

/** What a tab of a deleted host says when it should connect. */
export const hostDeleted = "This host no longer exists."

export const useHosts = create<Hosts>(() => nothing)

/** Loads all hosts of a vault into the store, with any errors. The hosts that were loaded before stay until then. */
export async function loadHosts(userId: string): Promise<void> {
  if (useHosts.getState().userId !== userId) useHosts.setState({ ...nothing, userId }, true)
  const before = useHosts.getState()
  const state = await openHosts(userId).catch((reason) => ({ error: String(reason) }))
  const now = useHosts.getState()
  if (now.userId !== userId) return
  if (now !== before) return loadHosts(userId) // what was saved or deleted meanwhile may not be in what was read
  useHosts.setState({ ...state, loading: false })
}

async function openHosts(userId: string): Promise<Partial<Hosts>> {
  const [folderRows, hostRows, known] = await Promise.all([
    readEntries("folder", userId),
    readEntries("host", userId),
    call("host_list_cached"),
  ])
  // Those that the back end has open needn't be decrypted again.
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

export const placed = (info: HostInfo, row: Pick<Row, "folderId" | "lastUsedAt">): Host => ({
  ...info,
  folderId: row.folderId ?? null,
  lastUsedAt: row.lastUsedAt ?? null,
})

/** Replaces hosts in the store, or adds them. */
export function putHosts(changed: Host[]) {
  useHosts.setState(({ hosts }) => {
    const all = new Map(hosts)
    for (const host of changed) all.set(host.id, host)
    return { hosts: inOrder(all.values()) }
  })
}

/** Names the server that a host is on. */
export const endpointOf = ({ host, port }: Pick<Host, "host" | "port">) =>
  `${host.trim().toLowerCase()}:${port}`
