import type { ComponentType } from "react"

import type { SessionTab, TabType } from "../backend"
import { plain } from "../ui/text"
import { runs } from "../workspace/running"
import { Welcome } from "./Welcome"
import { EditorPane } from "./editor/EditorPane"
import { endEditor, saveChanges, savingNow, unsavedChanges } from "./editor/editors"
import { FilesPane } from "./files/FilesPane"
import { openCopiesOf } from "./files/openCopies"
import { changesOf } from "./files/lists"
import { endFiles } from "./files/sessions"
import { transfersOf } from "./files/transfers"
import { TerminalPane } from "./terminal/TerminalPane"
import { endSession } from "./terminal/terminals"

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
  /** Returns a sentence on what would be lost if the pane were closed now. */
  loss?: (tab: SessionTab) => string | undefined
  /** Saves what would be lost. Returns whether that worked. */
  save?: (tab: SessionTab) => Promise<boolean>
  /** Returns the save that is under way, unless it waits for an answer. */
  savingNow?: (tab: SessionTab) => Promise<unknown> | undefined
  /** Ends the pane's session when the pane is closed. */
  end?: (tab: SessionTab) => unknown
}

const runningProgram = (tab: SessionTab) =>
  runs(tab) ? `The program running on ${plain(tab.title)} will be stopped.` : undefined

const workOnFiles = (tab: SessionTab) =>
  [transfersOf(tab), changesOf(tab), openCopiesOf(tab)].filter(Boolean).join(" ") || undefined

/** The types of tabs and panes, with what each one shows. */
export const kinds: Partial<Record<TabType, Kind>> = {
  ssh: { Pane: TerminalPane, loss: runningProgram, end: endSession },
  sftp: { Pane: FilesPane, word: "files", loss: workOnFiles, end: endFiles },
  "file-editor": {
    Pane: EditorPane,
    loss: unsavedChanges,
    save: saveChanges,
    savingNow,
    end: endEditor,
  },
  welcome: { Pane: Welcome },
}
