import type { ComponentType } from "react"

import type { SessionTab, TabType } from "../backend"
import { plain } from "../ui/text"
import { runs } from "../workspace/running"
import { Welcome } from "./Welcome"
import { EditorPane } from "./editor/EditorPane"
import { endEditor, saveChanges, unsavedChanges } from "./editor/editors"
import { FilesPane } from "./files/FilesPane"
import { endFiles } from "./files/sessions"
import { transfersOf } from "./files/transfers"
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
  /** What would be lost if it were closed now, in a sentence. */
  loss?: (tab: SessionTab) => string | undefined
  /** Saves what would be lost, and says whether it could. */
  save?: (tab: SessionTab) => Promise<boolean>
  /** Ends its session, when it's closed. */
  end?: (tab: SessionTab) => unknown
}

const runningProgram = (tab: SessionTab) =>
  runs(tab) ? `The program running on ${plain(tab.title)} will be stopped.` : undefined

/** What a tab or a pane can show. */
export const kinds: Partial<Record<TabType, Kind>> = {
  ssh: { Pane: TerminalPane, loss: runningProgram, end: endSession },
  sftp: { Pane: FilesPane, word: "files", loss: transfersOf, end: endFiles },
  "file-editor": { Pane: EditorPane, loss: unsavedChanges, save: saveChanges, end: endEditor },
  welcome: { Pane: Welcome },
}
