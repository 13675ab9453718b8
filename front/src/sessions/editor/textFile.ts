import { type FileEntry, type SessionTab, call } from "../../backend"
import { useHosts } from "../../vault/hosts/store"
import { here } from "../../workspace/workspace"

/** A file that a tab edits, wherever it is. */
export interface TextFile {
  path: string
  /** As in "web-1", and as it stands by itself. */
  place: string
  title: string
  /** Why it can't be saved from here. */
  locked?: string | undefined
  /** Null when there is none. */
  look: () => Promise<FileEntry | null>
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
    locked: here.id ? "Files on this computer can only be saved in the main window." : undefined,
    look: () => call("local_get_path_info", at),
    read: () => call("local_read_text_file", at),
    write: (content) => call("local_write_text_file", { ...at, content }),
  }
}

function remoteFile({ hostId, metadata }: SessionTab): TextFile {
  const at = { sessionId: metadata.fileSessionId!, path: metadata.remotePath! }
  const place = useHosts.getState().hosts.get(hostId!)?.name ?? metadata.hostname ?? "the host"
  return {
    ...{ path: at.path, place, title: place },
    look: () => call("sftp_check_exists", at),
    read: () => call("sftp_read_file", at),
    write: (content) => call("sftp_write_file", { ...at, content }),
  }
}
