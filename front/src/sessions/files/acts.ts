import { create } from "zustand"

import { type FileEntry, type NewTab, type SessionTab, kindOf } from "../../backend"
import { inFolder } from "../../ui/paths"
import {
  changeTab,
  isRoot,
  openTab,
  panesHere,
  show,
  tabNow,
  tabOf,
  useWorkspace,
} from "../../workspace/workspace"
import { editorOf, localEditorOf } from "../editor/editorOf"
import { isArchive, showContents } from "./archiving"
import { type SideName, listsOf } from "./lists"
import { openWith } from "./openWith"
import { releaseFiles } from "./sessions"
import { copyEntries } from "./transfers"

/** Entries to copy, and the list they are in. */
export interface Load {
  pane: string
  side: SideName
  entries: readonly FileEntry[]
}

/** Opens an entry: folders and links to folders in the list, archives as a list of their contents, text files in the
 *  editor, and all others in another program. */
export async function open(pane: string, side: SideName, entry: FileEntry) {
  const folder = listsOf(pane)[side]
  const path = inFolder(folder.now.path!, entry.name)
  if (entry.isDir) return folder.go(path)
  if (isArchive(folder, entry)) return showContents(pane, side, entry)
  const fail = (reason: unknown) => folder.use.setState({ problem: String(reason) })
  try {
    if ((await folder.place.look(entry.path))?.isDir) return await folder.go(path)
    await folder.place.readText(entry.path)
  } catch (reason) {
    if (side === "here" || kindOf(reason) !== "notText") return fail(reason)
    return openWith(tabNow(pane)!.sftpSessionId!, entry, withoutContext(reason)).catch(fail)
  }
  const tab = tabNow(pane)!
  const editor = side === "here" ? localEditorOf(entry.path) : editorOf(tab, tab.sftpSessionId!, entry.path)
  const old = panesHere(useWorkspace.getState()).find((pane) => edits(pane, editor))
  if (!old) return openTab(editor)
  if (side === "there" && (old.status !== "connected" || (isRoot(tab) && !isRoot(old)))) {
    const { privilegeMode, elevatedVia } = tab.metadata
    const metadata = { fileSessionId: tab.sftpSessionId, privilegeMode, elevatedVia }
    await changeTab(old.id, { status: "connected", metadata })
    await releaseFiles(old.metadata.fileSessionId!)
  }
  return show(tabOf(old.id))
}

/** Returns the last sentence of an error, as in "Failed to read file: Invalid input: File is not valid UTF-8 text." */
const withoutContext = (reason: unknown) => String(reason).replace(/^.*: /, "")

/** Returns whether a pane edits the same file as another editor would. */
const edits = ({ type, hostId, metadata }: SessionTab, editor: NewTab) =>
  type === "file-editor" &&
  hostId === (editor.hostId ?? null) &&
  metadata.remotePath === (editor.metadata.remotePath ?? null) &&
  (!!hostId || metadata.localCurrentDirectory === editor.metadata.localCurrentDirectory)

/** Copies entries into a folder on the other side, in this pane or another one. */
export async function copyTo(load: Load, pane: string, side: SideName, path?: string) {
  const target = listsOf(pane)[side]
  if (load.side === side)
    return target.use.setState({ problem: "You can only copy files between this computer and a host." })
  const { sftpSessionId } = tabNow(side === "there" ? pane : load.pane) ?? {}
  if (!sftpSessionId)
    return target.use.setState({ problem: "The tab you copied these files from is closed." })
  const direction = side === "there" ? "upload" : "download"
  await copyEntries(sftpSessionId, direction, load.entries, path ?? target.now.realPath).catch((reason) =>
    target.use.setState({ problem: String(reason) }),
  )
}

/** The entries that were last copied with Ctrl+C. */
export const useCopied = create<{ load: Load | null }>(() => ({ load: null }))
