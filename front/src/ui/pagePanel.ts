import { type ReactNode, createContext } from "react"
import { create } from "zustand"

import { call } from "../backend"
import { answers } from "./answers"
import { type Doubt, ask, decline } from "./questions"

/** What the user enters in an open panel. `useAnswer` keeps its fields. */
export class PanelInput {
  /** Makes a form begin anew if it replaces another one of the same kind. */
  readonly key = crypto.randomUUID()

  constructor(
    private readonly page: string,
    /** The question to ask before the panel closes; null if nothing would be lost. */
    private doubt: Doubt | null,
  ) {}

  /** What would be lost with the panel, as a sentence for the user. */
  get loss() {
    return this.doubt?.text
  }

  /** Called by the panel when the user types or chooses something, and by buttons that change a field. */
  change() {
    if (this.doubt) return
    const text = `Your unsaved changes on the ${this.page} page will be lost.`
    this.doubt = { title: "Discard changes?", text, yes: "Discard" }
    noteInput()
  }

  /** Returns whether the panel may close. Asks the user if something would be lost. */
  mayClose = async () => !this.doubt || ask(this.doubt)

  /** Closes that question, which the user may have answered by saving. */
  closed() {
    if (this.doubt) decline(this.doubt.title)
  }
}

/** Pages provide it to their panel. */
export const PanelInputContext = createContext<PanelInput | null>(null)

/** Returns the panel. Its page calls it again whenever it's drawn. */
export type PanelContent = (close: () => void) => ReactNode

/** What the pages' panels contain, by the names of the pages. */
const inputs = new Map<string, PanelInput>()

/** Tells the back end what would be lost, so that the user is asked before the vault is locked or the program ends. */
export function noteInput() {
  const losses = [...inputs.values()].flatMap(({ loss }) => loss ?? [])
  call("window.note_input", { loss: losses.join(" ") }).catch(() => {})
}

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
  const stateOf = (shown: Shown | null, doubt: Doubt | null = null): PagePanel<Shown> => {
    const input = new PanelInput(page, doubt)
    inputs.set(page, input)
    return { shown, input, close: () => use.getState().input === input && show(null) }
  }
  const use = create(() => stateOf(null))

  /** Shows something else, or nothing. `doubt` is the question to ask before it closes. */
  const show = (shown: Shown | null, doubt?: Doubt) => {
    const { input } = use.getState()
    input.closed()
    answers.delete(input) // there may be a private key in it, and React keeps the last state for a while
    use.setState(stateOf(shown, doubt))
    noteInput()
  }
  /** Does the same, but asks first if something would be lost. Returns whether the panel has changed. */
  const open = async (shown: Shown | null): Promise<boolean> => {
    if (!(await use.getState().input.mayClose())) return false
    show(shown)
    return true
  }
  return { use, show, open }
}
