import type { ComponentType } from "react"

import type { SessionTab, TabType } from "../backend"
import { Welcome } from "./Welcome"
import { TerminalPane } from "./terminal/TerminalPane"
import { endSession } from "./terminal/terminals"

export interface PaneProps {
  tab: SessionTab
  /** Whether it's the pane that has the keyboard when nothing else wants it. */
  inUse: boolean
  /** Whether it gets what is typed into any pane of its group. */
  typedTo: boolean
  /** Closes the pane, if nothing in it runs or the user agrees. */
  close: () => unknown
}

interface Kind {
  Pane: ComponentType<PaneProps>
  /** What stands beside the name, where it isn't a terminal. */
  word?: string
  /** Ends its session, when it's closed. */
  end?: (tab: SessionTab) => unknown
}

/** What a tab or a pane can show. */
export const kinds: Partial<Record<TabType, Kind>> = {
  ssh: { Pane: TerminalPane, end: endSession },
  welcome: { Pane: Welcome },
}
