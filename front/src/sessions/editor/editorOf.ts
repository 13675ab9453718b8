import type { NewTab, SessionTab } from "../../backend"
import { nameOf } from "../../ui/paths"

/** A tab that edits a file of a host, through the file session that it was found with. That stays open as long as the
 *  tab does; when it's made anew, the tab's `fileSessionId` is too. */
export function editorOf({ hostId, metadata }: SessionTab, fileSessionId: string, path: string): NewTab {
  return {
    title: nameOf(path),
    tabType: "file-editor",
    status: "connected",
    hostId,
    metadata: { ...metadata, remotePath: path, fileSessionId },
  }
}

/** A tab that edits a file of this computer. */
export const localEditorOf = (path: string): NewTab => ({
  title: nameOf(path),
  tabType: "file-editor",
  status: "connected",
  metadata: { localCurrentDirectory: path },
})
