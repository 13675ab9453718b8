import { changeEntry, deleting, moving, sealEntry, workspaceOf, writeEntries, writeEntry } from "../entries"
import { useHosts } from "./store"

/** Returns the folder's id. Without an id, creates a new folder. */
export async function saveFolder(id: string | null, name: string, parentId: string | null): Promise<string> {
  const { userId, folders } = useHosts.getState()
  const folderId = id ?? crypto.randomUUID()
  const createdAt = folders.get(folderId)?.createdAt || Date.now()
  const entry = id
    ? await changeEntry("folder", userId, id, { name })
    : await sealEntry(userId, folderId, { name, createdAt, schemaVersion: 1 }, workspaceOf(userId, parentId))
  await writeEntry("folder", userId, entry, { parentId })
  useHosts.setState(({ folders }) => ({
    folders: new Map(folders).set(folderId, { id: folderId, name, createdAt, parentId }),
  }))
  return folderId
}

/** Deletes a folder. Its content moves to the parent folder. */
export async function deleteFolder(id: string) {
  const { userId, folders } = useHosts.getState()
  const parentId = folders.get(id)?.parentId ?? null
  await writeEntries(
    userId,
    [],
    [
      moving("host", "folderId", userId, id, parentId),
      moving("folder", "parentId", userId, id, parentId),
      deleting("folder", userId, id),
    ],
  )
  useHosts.setState(({ hosts, folders }) => {
    const rest = [...folders.values()].filter((folder) => folder.id !== id)
    return {
      folders: new Map(
        rest.map((folder) => [folder.id, folder.parentId === id ? { ...folder, parentId } : folder]),
      ),
      hosts: new Map(
        [...hosts].map(([key, host]) => [key, host.folderId === id ? { ...host, folderId: parentId } : host]),
      ),
    }
  })
}
