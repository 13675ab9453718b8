import { type FileEntry, type SessionTab, call, thisWindow } from "../../backend"
import { distinctName } from "../../vault/hosts/distinctName"

/** A file that is open in a tab, on a host or on this computer. */
export interface TextFile {
  path: string
  /** The place within a sentence. `title` is for use on its own. */
  place: string
  title: string
  /** The server that the tab's session is on; empty for this computer. */
  server: string
  /** Why the file can't be saved from this window. */
  locked?: string | undefined
  /** Returns null if the file doesn't exist. */
  stat: () => Promise<FileEntry | null>
  read: () => Promise<string>
  write: (content: string) => Promise<unknown>
}

export const fileOf = (tab: SessionTab): TextFile =>
  tab.metadata.remotePath === null ? localFile(tab) : remoteFile(tab)

function localFile({ metadata }: SessionTab): TextFile {
  const at = { path: metadata.localCurrentDirectory! }
  return {
    ...at,
    place: "this computer",
    title: "This computer",
    server: "",
    locked: thisWindow.isMain ? undefined : "Files on this computer can only be saved in the main window.",
    stat: () => call("local_get_path_info", at),
    read: () => call("local_read_text_file", at),
    write: (content) => call("local_write_text_file", { ...at, content }),
  }
}

function remoteFile(tab: SessionTab): TextFile {
  const { hostId, metadata } = tab
  const at = { sessionId: metadata.fileSessionId!, path: metadata.remotePath! }
  const place = distinctName(hostId) ?? metadata.hostname ?? "the host"
  return {
    ...{ path: at.path, place, title: place },
    server: metadata.server ?? "",
    stat: () => call("sftp_check_exists", at),
    read: () => call("sftp_read_file", at),
    write: (content) => call("sftp_write_file", { ...at, content }),
  }
}
