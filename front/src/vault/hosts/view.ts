import { create } from "zustand"

import type { NewKey } from "../keys/newKey"
import type { HomeWish } from "../../backend"
import { ask } from "../../ui/questions"
import { shared } from "../../ui/shared"
import type { HostDraft } from "./store"

/** What the panel beside the list shows. */
export type Editing =
  | (NonNullable<HomeWish["editing"]> & {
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

/** What the fields of a host's panel hold. */
interface Fields {
  draft: HostDraft
  newKey: NewKey | null
}

/** The fields stay while another page or tab is shown, until the user closes the panel. */
export const left: { fields: Fields | null; isTyped: boolean } = { fields: null, isTyped: false }

const isShown = (editing: Editing) => {
  const { editing: shown } = useHostsView.getState()
  return (["kind", "id", "address"] as const).every((member) => shown?.[member] === editing?.[member])
}

/** What would be lost if the panel were closed, as a sentence for the user. */
export const lossOfPanel = () => left.isTyped && "Your unsaved changes on the Hosts page will be lost."

/** Shows something else in the panel. Asks first if unsaved changes would be lost, and returns whether the panel has
 *  changed. */
export async function turnTo(editing: Editing): Promise<boolean> {
  const text = !isShown(editing) && lossOfPanel()
  const mayTurn = !text || (await ask({ title: "Discard changes?", text, yes: "Discard" }))
  if (mayTurn) edit(editing)
  return mayTurn
}

export function edit(editing: Editing) {
  if (!isShown(editing)) Object.assign(left, { fields: null, isTyped: false })
  useHostsView.setState({ editing, ...(editing?.id && { chosen: editing.id }) })
}

const closed = shared<string[]>("closed-folders", [])
export const useClosedFolders = closed.use

export function toggleFolder(id: string, open?: boolean) {
  const before = closed.use.getState().value
  const others = before.filter((other) => other !== id)
  closed.set((open ?? before.includes(id)) ? others : [...others, id])
}
