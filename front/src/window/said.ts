import { create } from "zustand"

import type { StateName } from "../ui/State"

/** What a tab says of what it shows, beside how its session fares: "not saved", "as root". */
export interface Said {
  word: string
  /** In place of the session's. Without one the word is a warning. */
  state?: StateName
}

/** By the panes' ids. */
export const useSaid = create<Record<string, Said | undefined>>(() => ({}))

/** Says something in a pane's tab, or nothing any more. */
export const say = (pane: string, said?: Said) => useSaid.setState({ [pane]: said })
