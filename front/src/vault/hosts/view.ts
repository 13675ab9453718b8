import { create } from "zustand"

import type { HomeRequest } from "../../backend"
import { pagePanel } from "../../ui/pagePanel"
import { shared } from "../../ui/shared"
import { useHosts } from "./store"
import { pathOf } from "./tree"

/** What the panel beside the list shows. */
export type Editing = NonNullable<HomeRequest["editing"]> & {
  /** The folder for a new host. */
  folderId?: string | null
  /** The list keeps the focus. */
  aside?: boolean
  /** Called once it has been saved. */
  saved?: () => unknown
}

export interface ListView {
  query: string
  /** The id of the selected host or folder. */
  chosen: string
}

/** The state of home's list, which stays while another page is shown. */
export const useHostsView = create<ListView>(() => ({ query: "", chosen: "" }))

export const hostsPanel = pagePanel<Editing>("Hosts")

const isShown = (editing: Editing | null) => {
  const { shown } = hostsPanel.use.getState()
  return (["kind", "id", "address"] as const).every((member) => shown?.[member] === editing?.[member])
}

/** Shows something else in the panel. Asks first if unsaved changes would be lost, and returns whether the panel has
 *  changed. */
export async function openPanel(editing: Editing | null): Promise<boolean> {
  if (isShown(editing)) hostsPanel.use.setState({ shown: editing })
  else if (!(await hostsPanel.open(editing))) return false
  if (editing?.id) useHostsView.setState({ chosen: editing.id })
  return true
}

const closed = shared<string[]>("closed-folders", [])
export const useClosedFolders = closed.use

export function toggleFolder(id: string, open?: boolean) {
  const before = closed.use.getState().value
  const others = before.filter((other) => other !== id)
  closed.set((open ?? before.includes(id)) ? others : [...others, id])
}

/** Opens a folder and those around it, so that its content is in the list. */
export function openAround(folderId: string | null) {
  for (const { id } of pathOf(folderId, useHosts.getState().folders)) toggleFolder(id, true)
}
