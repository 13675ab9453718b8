import { type FileEntry, type NewTab, type SessionTab, kindOf } from "../../backend"
import { holdKeys } from "../../ui/heldKeys"
import { withoutContext } from "../../ui/text"
import {
  changeTab,
  isRoot,
  openBehind,
  openTab,
  panesHere,
  show,
  tabNow,
  tabOf,
  update,
  useWorkspace,
  windowNow,
} from "../../workspace/workspace"
import { editorOf, localEditorOf } from "../editor/editorOf"
import { type Read, bringContent, editorOn } from "../editor/editors"
import { isArchive, showContents } from "./archiving"
import type { Asked } from "./fileList"
import { type SideName, listsOf } from "./lists"
import { openWith } from "./openWith"
import { releaseFiles } from "./sessions"

/** Opens an entry: folders and links to folders in the list, archives as a list of their contents, text files in the
 *  editor, and all others in another program. */
export async function openEntry(pane: string, side: SideName, entry: FileEntry) {
  const folder = listsOf(pane)[side]
  if (!entry.isDir && isArchive(folder, entry)) return showContents(pane, side, entry)
  const open = async (found: FileEntry | null, { isLast, signal }: Asked) => {
    const content = await folder.files.readText(entry.path)
    if (signal.aborted) return
    const isNext = () => isLast() && isInList(pane, side)
    await edit(pane, side, entry.path, { found, content }, isNext)
  }
  await folder.enter(entry, open).catch((reason) => {
    if (side === "local" || kindOf(reason) !== "notText") return folder.fail(reason)
    return openWith(tabNow(pane)!.sftpSessionId!, entry, withoutContext(reason)).catch((reason) =>
      folder.fail(reason),
    )
  })
}

/** Returns whether the user hasn't gone elsewhere from a list. */
const isInList = (pane: string, side: SideName) =>
  windowNow().activeTabId === tabOf(pane) &&
  !!document.activeElement?.matches(`body, [data-pane="${pane}"] [data-side=${side}] > .list > .rows`)

/** Edits a text file. If an editor has it already, that one is used, as root if the list is. It's shown, and gets the
 *  keys that the list has held back, only if `isNext` returns true. */
async function edit(pane: string, side: SideName, path: string, read: Read, isNext: () => boolean) {
  await update() // an editor of the file may have just been closed
  const tab = tabNow(pane)
  if (!tab) return // closed meanwhile
  const editor = side === "local" ? localEditorOf(path) : editorOf(tab, tab.sftpSessionId!, path)
  const old = panesHere(useWorkspace.getState()).find((pane) => edits(pane, editor))
  if (old && side === "remote" && (old.status !== "connected" || (isRoot(tab) && !isRoot(old)))) {
    const { privilegeMode, elevatedVia } = tab.metadata
    const metadata = { fileSessionId: tab.sftpSessionId, privilegeMode, elevatedVia }
    await changeTab(old.id, { status: "connected", metadata })
    await releaseFiles(old.metadata.fileSessionId!)
  }
  if (!isNext()) return old || openBehind(editor)
  const enter = async () => {
    const id = old?.id ?? crypto.randomUUID()
    if (!old) bringContent(id, read)
    await (old ? show(tabOf(id)) : openTab({ ...editor, id }))
    await editorOn(id).ready
    await listsOf(pane)[side].passKeysOn()
  }
  await holdKeys(enter())
}

/** Returns whether a pane edits the same file as another editor would. */
const edits = (pane: SessionTab, editor: NewTab) =>
  pane.type === "file-editor" &&
  (editor.hostId
    ? pane.metadata.server === editor.metadata.server &&
      pane.metadata.remotePath === editor.metadata.remotePath
    : !pane.hostId && pane.metadata.localCurrentDirectory === editor.metadata.localCurrentDirectory)
