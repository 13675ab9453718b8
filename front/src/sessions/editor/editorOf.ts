import type { NewTab, SessionTab } from "../../backend"

/** A tab that edits a file of a file session's host. The session must stay open as long as the tab does. */
export function editorOf({ hostId, metadata }: SessionTab, sessionId: string, path: string): NewTab {
  return {
    title: path.slice(path.lastIndexOf("/") + 1),
    tabType: "file-editor",
    status: "connected",
    hostId,
    metadata: { ...metadata, remotePath: path, fileSessionId: sessionId },
  }
}
