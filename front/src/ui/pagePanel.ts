import { type ReactNode, createContext } from "react"
import { create } from "zustand"

import { call } from "../backend"
import { answers } from "./answers"
import { ask } from "./questions"

/** What the user enters in an open panel. `useAnswer` keeps its fields. */
export class PanelInput {
  /** Makes a form begin anew if it replaces another one of the same kind. */
  readonly key = crypto.randomUUID()
  private changed = false

  /** Whether the user has changed a field. Set by the panel when they type or choose something, and by buttons that
   *  change a field. */
  get isChanged() {
    return this.changed
  }
  set isChanged(changed) {
    if (changed === this.changed) return
    this.changed = changed
    noteInput()
  }
}

/** Pages provide it to their panel. */
export const PanelInputContext = createContext<PanelInput | null>(null)

/** Returns the panel. Its page calls it again whenever it's drawn. */
export type PanelContent = (close: () => void) => ReactNode

/** What the pages' panels contain, by the names of the pages. */
const inputs = new Map<string, PanelInput>()

const lossOn = (pages: string[]) =>
  `Your unsaved changes on the ${pages.join(" and ")} ${pages.length > 1 ? "pages" : "page"} will be lost.`

/** Returns what would be lost if the vault were locked now, as a sentence for the user; empty if nothing. */
export function lossOfPanels(): string {
  const changed = [...inputs].flatMap(([page, { isChanged }]) => (isChanged ? page : []))
  return changed.length ? lossOn(changed) : ""
}

/** Tells the back end, which asks the user before the program ends. */
export const noteInput = () => void call("window.note_input", { loss: lossOfPanels() }).catch(() => {})

/** Asks before changes in a panel are lost. */
export const askToDiscard = (text = "Your unsaved changes will be lost.") =>
  ask({ title: "Discard changes?", text, yes: "Discard" })

interface PagePanel<Shown> {
  /** Null while it's closed. */
  shown: Shown | null
  input: PanelInput
  /** Closes it, unless something else is shown by then: a panel may still be saving its fields when the next one
   *  opens. */
  close: () => void
}

/** Creates the panel beside a page's content. It stays as it is while another page or tab is shown. */
export function pagePanel<Shown>(page: string) {
  const stateOf = (shown: Shown | null): PagePanel<Shown> => {
    const input = new PanelInput()
    inputs.set(page, input)
    return { shown, input, close: () => use.getState().input === input && show(null) }
  }
  const use = create(() => stateOf(null))

  /** Shows something else, or nothing. */
  const show = (shown: Shown | null) => {
    const { input } = use.getState()
    input.isChanged = false
    answers.delete(input) // there may be a private key in it, and React keeps the last state for a while
    use.setState(stateOf(shown))
  }
  /** Does the same, but asks first if changes would be lost. Returns whether the panel has changed. */
  const open = async (shown: Shown | null): Promise<boolean> => {
    if (use.getState().input.isChanged && !(await askToDiscard(lossOn([page])))) return false
    show(shown)
    return true
  }
  return { use, show, open }
}
