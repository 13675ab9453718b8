import { create } from "zustand"

import type { AgentsState } from "../backend"
import { byName } from "../ui/text"
import { goHome } from "../vault/home"
import type { Folder, Host } from "../vault/hosts/store"
import { pathOf } from "../vault/hosts/tree"

/** A host or a folder that has settings for agents. */
export interface Target {
  kind: "host" | "folder"
  id: string
}

/** The host or folder whose panel opens the next time the agents page is shown. */
export const useWantedShare = create<{ target: Target | null }>(() => ({ target: null }))

/** Opens the settings for agents of a host or folder. */
export function shareWithAgents(target: Target) {
  useWantedShare.setState({ target })
  return goHome("agents")
}

/** A line in the list of what is shared. `isNew` marks a host that isn't confirmed yet: it was added to a shared folder,
 *  or its address or user has changed since it was shared. */
export type SharedRow = Target & { name: string; isNew?: true }

/** Returns the lines for what is shared: folders, each followed by its unconfirmed hosts, then single hosts. */
export function sharedRows(state: AgentsState, hosts: ReadonlyMap<string, Host>): SharedRow[] {
  const joined = new Map<string, SharedRow[]>()
  for (const [id, { folder, unacknowledged, label }] of Object.entries(state.resolved))
    if (folder && unacknowledged)
      joined.set(folder, [...(joined.get(folder) ?? []), { kind: "host", id, name: label.name, isNew: true }])
  const inOrder = (rows: SharedRow[]) => rows.sort((a, b) => byName(a.name, b.name))
  const folders = Object.entries(state.folders).map(([id, { label }]): SharedRow => ({
    kind: "folder",
    id,
    name: label.name,
  }))
  const own = [
    ...Object.entries(state.hosts).map(([id, { label, moved }]) => ({
      id,
      name: label.name,
      ...(moved && { isNew: moved }),
    })),
    ...state.blockedHosts.map((id) => ({ id, name: hosts.get(id)?.name ?? "deleted host" })),
  ].map((host): SharedRow => ({ kind: "host", ...host }))
  return [
    ...inOrder(folders).flatMap((folder) => [folder, ...inOrder(joined.get(folder.id) ?? [])]),
    ...inOrder(own),
  ]
}

/** Returns the nearest folder around a host or folder that has settings for agents. */
export function folderAround(
  { kind, id }: Target,
  state: AgentsState,
  hosts: ReadonlyMap<string, Host>,
  folders: ReadonlyMap<string, Folder>,
): string | undefined {
  const innermost = kind === "host" ? hosts.get(id)?.folderId : folders.get(id)?.parentId
  return pathOf(innermost, folders).find((folder) => state.folders[folder.id])?.id
}
