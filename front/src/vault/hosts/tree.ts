import { byName, folded } from "../../ui/text"
import type { Folder, Host } from "./store"

/** One line of the host list. */
export type Line =
  | { kind: "folder"; folder: Folder; depth: number; open: boolean; count: number }
  | { kind: "host"; host: Host; depth: number }

export const idOf = (line: Line) => (line.kind === "host" ? line.host.id : line.folder.id)
export const nameOf = (line: Line) => (line.kind === "host" ? line.host.name : line.folder.name)

/** The id of the folder that a line is in. */
export const parentOf = (line: Line) => (line.kind === "host" ? line.host.folderId : line.folder.parentId)

/** Hosts by their ids, in the order of their names. */
export const inOrder = (hosts: Iterable<Host>): ReadonlyMap<string, Host> =>
  new Map([...hosts].sort((a, b) => byName(a.name, b.name)).map((host) => [host.id, host]))

/** Folders first, each followed by its content if it's open. */
export function treeLines(
  hosts: Iterable<Host>,
  folders: ReadonlyMap<string, Folder>,
  closed: ReadonlySet<string>,
): Line[] {
  const hostsIn = group(hosts, (host) => (host.folderId && folders.has(host.folderId) ? host.folderId : null))
  const foldersIn = group(folders.values(), (folder) =>
    folder.parentId && folders.has(folder.parentId) && !isInside(folder.id, folder.id, folders)
      ? folder.parentId
      : null,
  )
  const lines: Line[] = []

  const count = (id: string): number =>
    (hostsIn.get(id)?.length ?? 0) +
    (foldersIn.get(id) ?? []).reduce((sum, folder) => sum + count(folder.id), 0)
  const add = (parent: string | null, depth: number) => {
    for (const folder of (foldersIn.get(parent) ?? []).sort((a, b) => byName(a.name, b.name))) {
      const open = !closed.has(folder.id)
      lines.push({ kind: "folder", folder, depth, open, count: count(folder.id) })
      if (open) add(folder.id, depth + 1)
    }
    for (const host of hostsIn.get(parent) ?? []) lines.push({ kind: "host", host, depth })
  }
  add(null, 0)
  return lines
}

/** A folder and its parents, the innermost first. Each appears once, even if damaged data makes folders contain each
 *  other. */
export function pathOf(id: string | null | undefined, folders: ReadonlyMap<string, Folder>): Folder[] {
  const path = new Set<Folder>()
  for (let at = folders.get(id ?? ""); at && !path.has(at); at = folders.get(at.parentId ?? "")) path.add(at)
  return [...path]
}

/** "Customers/Acme/Production", for the folder inside the others. */
export const pathNameOf = (id: string | null | undefined, folders: ReadonlyMap<string, Folder>) =>
  pathOf(id, folders)
    .map(({ name }) => name)
    .reverse()
    .join("/")

/** How far a line is from a folder. Each folder to leave on the way counts more than all that are entered. */
export function distanceTo(line: Line, folderId: string | null, folders: ReadonlyMap<string, Folder>) {
  const [from, to] = [folderId, parentOf(line)].map((id) => pathOf(id, folders)) as [Folder[], Folder[]]
  const common = from.find((folder) => to.includes(folder))
  const steps = (path: Folder[]) => (common ? path.indexOf(common) : path.length)
  return steps(from) * 100 + steps(to)
}

/** Whether a folder is inside another one, at any depth. */
export const isInside = (id: string, outer: string, folders: ReadonlyMap<string, Folder>) =>
  pathOf(folders.get(id)?.parentId, folders).some((folder) => folder.id === outer)

/** Finds a folder by its name: in this folder, or else in the nearest one around it. */
export function folderNamed(name: string, around: string | null, folders: ReadonlyMap<string, Folder>) {
  for (const place of [...pathOf(around, folders).map(({ id }) => id), null])
    for (const folder of folders.values())
      if (folded(folder.name) === folded(name) && folder.parentId === place) return folder
  return null
}

/** Groups items by what `key` returns for them. */
export function group<Item, Key>(items: Iterable<Item>, key: (item: Item) => Key): Map<Key, Item[]> {
  const groups = new Map<Key, Item[]>()
  for (const item of items) {
    const group = groups.get(key(item))
    if (group) group.push(item)
    else groups.set(key(item), [item])
  }
  return groups
}
