import { type FileEntry, type NewTab, type SessionTab, kindOf } from "../../backend"
import { inBrief, withoutContext } from "../../ui/text"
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

/** Opens an entry: folders and links to folders in the list, archives as a list of their contents, text files in the
 *  editor, and all others in another program. */
export async function openEntry(pane: string, side: SideName, entry: FileEntry) {
  const folder = listsOf(pane)[side]
  if (!entry.isDir && isArchive(folder, entry)) return showContents(pane, side, entry)
  const fail = (reason: unknown) => folder.use.setState({ problem: inBrief(reason) })
  try {
    if (await folder.enter(entry)) return
    await folder.files.readText(entry.path)
  } catch (reason) {
    if (side === "local" || kindOf(reason) !== "notText") return fail(reason)
    return openWith(tabNow(pane)!.sftpSessionId!, entry, withoutContext(reason)).catch(fail)
  }
  return edit(pane, side, entry.path)
}

/** Shows a text file in an editor. If one has the file already, it's shown again, as root if the list is. */
async function edit(pane: string, side: SideName, path: string) {
  const tab = tabNow(pane)!
  const editor = side === "local" ? localEditorOf(path) : editorOf(tab, tab.sftpSessionId!, path)
  const old = panesHere(useWorkspace.getState()).find((pane) => edits(pane, editor))
  if (!old) return openTab(editor)
  if (side === "remote" && (old.status !== "connected" || (isRoot(tab) && !isRoot(old)))) {
    const { privilegeMode, elevatedVia } = tab.metadata
    const metadata = { fileSessionId: tab.sftpSessionId, privilegeMode, elevatedVia }
    await changeTab(old.id, { status: "connected", metadata })
    await releaseFiles(old.metadata.fileSessionId!)
  }
  return show(tabOf(old.id))
}

/** Returns whether a pane edits the same file as another editor would. */
const edits = ({ type, hostId, metadata }: SessionTab, editor: NewTab) =>
  type === "file-editor" &&
  hostId === (editor.hostId ?? null) &&
  metadata.remotePath === (editor.metadata.remotePath ?? null) &&
  (!!hostId || metadata.localCurrentDirectory === editor.metadata.localCurrentDirectory)
