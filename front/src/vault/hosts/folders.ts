import { deleteEntry, workspaceOf, writeEntries } from "../entries"
import { loadHosts, useHosts } from "./store"
import { type Line, idOf, isInside, parentOf, pathOf } from "./tree"

/** Returns the folder's id. Without an id, creates a new folder. */
export async function saveFolder(id: string | null, name: string, parentId: string | null): Promise<string> {
  const { userId, folders } = useHosts.getState()
  const folderId = id ?? crypto.randomUUID()
  const createdAt = folders.get(folderId)?.createdAt || Date.now()
  const content = id
    ? { members: { name } }
    : {
        members: { name, createdAt, schemaVersion: 1 },
        personalWorkspaceId: await workspaceOf(userId, parentId),
      }
  await writeEntries(userId, [{ kind: "folder", id: folderId, place: { parentId }, ...content }])
  useHosts.setState(({ folders }) => ({
    folders: new Map(folders).set(folderId, { id: folderId, name, createdAt, parentId }),
  }))
  return folderId
}

/** Deletes a folder. Its content moves to the parent folder. */
export async function deleteFolder(id: string) {
  const { userId } = useHosts.getState()
  await deleteEntry("folder", userId, id)
  await loadHosts(userId)
}

/** Moves hosts and folders into a folder, or out of all. What is in a moved folder stays in it. A folder can't go into
 *  itself, and stays where it is. */
export async function moveInto(folderId: string | null, lines: readonly Line[]) {
  const { userId, folders } = useHosts.getState()
  const isAround = (id: string) => !!folderId && (id === folderId || isInside(folderId, id, folders))
  const able = lines.filter((line) => line.kind === "host" || !isAround(line.folder.id))
  const ids = new Set(able.map(idOf))
  const moved = able.filter((line) => !pathOf(parentOf(line), folders).some(({ id }) => ids.has(id)))
  await writeEntries(
    userId,
    moved.map((line) =>
      line.kind === "host"
        ? { kind: "host", id: line.host.id, place: { folderId } }
        : { kind: "folder", id: line.folder.id, place: { parentId: folderId } },
    ),
  )
  const gone = new Set(moved.map(idOf))
  useHosts.setState(({ hosts, folders }) => ({
    hosts: new Map([...hosts].map(([id, host]) => [id, gone.has(id) ? { ...host, folderId } : host])),
    folders: new Map(
      [...folders].map(([id, folder]) => [id, gone.has(id) ? { ...folder, parentId: folderId } : folder]),
    ),
  }))
}
