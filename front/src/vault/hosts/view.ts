import { create } from "zustand"

import type { NewKey } from "../keys/newKey"
import { type HomeRequest, call } from "../../backend"
import { shared } from "../../ui/shared"
import { type PanelInput, askToDiscard } from "../../ui/usePanel"
import type { HostDraft } from "./saveHosts"

/** What the panel beside the list shows. */
export type Editing =
  | (NonNullable<HomeRequest["editing"]> & {
      /** The folder for a new host. */
      folderId?: string | null
      /** The list keeps the focus. */
      aside?: boolean
      /** Called once it has been saved. */
      saved?: () => unknown
    })
  | null

export interface ListView {
  query: string
  /** The id of the selected host or folder. */
  chosen: string
}

/** The state of home's list, which stays while another page is shown. */
export const useHostsView = create<ListView & { editing: Editing }>(() => ({
  query: "",
  chosen: "",
  editing: null,
}))

let isChanged = false

/** What the user has entered in the panel. It stays while another page or tab is shown. */
export const panelInput: PanelInput & { host: { draft: HostDraft; newKey: NewKey | null } | null } = {
  get isChanged() {
    return isChanged
  },
  set isChanged(value) {
    if (value === isChanged) return
    isChanged = value
    noteInput()
  },
  host: null,
}

/** Tells the back end, which asks the user before the program ends. */
export const noteInput = () => void call("window.note_input", { unsaved: isChanged }).catch(() => {})

const isShown = (editing: Editing) => {
  const { editing: shown } = useHostsView.getState()
  return (["kind", "id", "address"] as const).every((member) => shown?.[member] === editing?.[member])
}

const where = " on the Hosts page"

/** What would be lost if the vault were locked now, as a sentence for the user. */
export const lossOfPanel = () => panelInput.isChanged && `Your unsaved changes${where} will be lost.`

/** Shows something else in the panel. Asks first if unsaved changes would be lost, and returns whether the panel has
 *  changed. */
export async function openPanel(editing: Editing): Promise<boolean> {
  if (panelInput.isChanged && !isShown(editing) && !(await askToDiscard(where))) return false
  setPanel(editing)
  return true
}

/** Does the same without asking. */
export function setPanel(editing: Editing) {
  if (!isShown(editing)) Object.assign(panelInput, { isChanged: false, host: null })
  useHostsView.setState({ editing, ...(editing?.id && { chosen: editing.id }) })
}

/** Closes a panel, unless another one has been opened since. */
export const closePanel = (editing: Editing) => isShown(editing) && setPanel(null)

const closed = shared<string[]>("closed-folders", [])
export const useClosedFolders = closed.use

export function toggleFolder(id: string, open?: boolean) {
  const before = closed.use.getState().value
  const others = before.filter((other) => other !== id)
  closed.set((open ?? before.includes(id)) ? others : [...others, id])
}
