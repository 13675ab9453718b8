import type { NewTab, SessionTab } from "../../backend"
import { nameOf } from "../../ui/paths"

/** Returns a tab that edits a file on a host. It uses the file session that the file was found with, and keeps it open
 *  as long as the tab exists. */
export function editorOf({ hostId, metadata }: SessionTab, fileSessionId: string, path: string): NewTab {
  return {
    title: nameOf(path),
    tabType: "file-editor",
    status: "connected",
    hostId,
    metadata: { ...metadata, remotePath: path, fileSessionId },
  }
}

/** Returns a tab that edits a file on this computer. */
export const localEditorOf = (path: string): NewTab => ({
  title: nameOf(path),
  tabType: "file-editor",
  status: "connected",
  metadata: { localCurrentDirectory: path },
})
