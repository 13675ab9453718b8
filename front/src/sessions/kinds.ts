import type { ComponentType } from "react"

import type { SessionTab, TabType } from "../backend"
import { Welcome } from "./Welcome"
import { EditorPane } from "./editor/EditorPane"
import { isUnsaved, saveChanges, savingNow } from "./editor/editors"
import { FilesPane } from "./files/FilesPane"
import { TerminalPane } from "./terminal/TerminalPane"

export interface PaneProps {
  tab: SessionTab
  /** Whether this pane gets the focus when nothing else on the page has it. */
  inUse: boolean
  /** Whether the pane receives what is typed into any pane of its tab. */
  typedTo: boolean
  /** Closes the pane. Asks the user first if something is running in it. */
  close: () => unknown
}

interface Kind {
  Pane: ComponentType<PaneProps>
  /** The word beside the name in a tab; none for terminals. */
  word?: string
  /** Whether `save` would change anything. */
  isUnsaved?: (tab: SessionTab) => boolean
  /** Returns whether saving worked. */
  save?: (tab: SessionTab) => Promise<boolean>
  /** Returns the save that is under way, unless it waits for an answer. */
  savingNow?: (tab: SessionTab) => Promise<unknown> | undefined
}

/** The types of tabs and panes, with what each one shows. */
export const kinds: Partial<Record<TabType, Kind>> = {
  ssh: { Pane: TerminalPane },
  sftp: { Pane: FilesPane, word: "files" },
  "file-editor": {
    Pane: EditorPane,
    isUnsaved,
    save: saveChanges,
    savingNow,
  },
  welcome: { Pane: Welcome },
}
