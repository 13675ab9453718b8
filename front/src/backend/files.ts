// Files on this computer and on hosts, and transfers between them. File names are bytes, and pages get them as text:
// each byte that isn't valid UTF-8 becomes the character U+10FF00 plus its value. The back end turns it back into that
// byte. Pages show names with `plainName`.

import type { ConnectInput } from "./records"

export interface FileEntry {
  name: string
  path: string
  /** False for every link. `sftp_check_exists` and `local_get_path_info` follow it. */
  isDir: boolean
  size?: number
  /** Seconds since 1970. */
  modified?: number
  /** Such as "rwxr-xr-x". */
  permissions?: string
  isHidden: boolean
  uid?: number
  owner?: string
  isLink?: boolean
}

/** Folders first, each group by name. */
export interface Listing {
  path: string
  entries: FileEntry[]
}

export interface FileSession {
  sessionId: string
  remoteHome: string
  hostname: string
  username: string
  port: number
  /** Also "elevated" when the user signed in as root. */
  privilegeMode: "standard" | "elevated"
  elevatedVia?: string
}

export type Elevation =
  { status: "elevated"; session: FileSession } | { status: "passwordRequired" } | { status: "wrongPassword" }

export type JobStatus = "queued" | "running" | "paused" | "completed" | "failed" | "cancelled" | "conflict"
export type Direction = "upload" | "download"
export type ConflictPolicy = "overwrite" | "overwriteIfNewer" | "skip" | "rename" | "ask"

/** One file that is copied. */
export interface TransferJob {
  jobId: string
  sessionId: string
  direction: Direction
  localPath: string
  remotePath: string
  status: JobStatus
  totalBytes?: number
  transferredBytes: number
  errorMessage?: string
  conflictPolicy?: ConflictPolicy
  parentBatchId?: string
}

/** A folder that is copied: its files are jobs that name it. */
export interface TransferBatch {
  batchId: string
  sessionId: string
  direction: Direction
  displayName: string
  localRootPath: string
  remoteRootPath: string
  totalFiles: number
  totalDirectories: number
  totalBytes: number
  createdAt: number
}

export interface ConflictFile {
  name: string
  path: string
  size: number
  /** Seconds since 1970. */
  modified?: number
  isDir: boolean
}

/** A file to be copied, and the existing file with its name. */
export interface TransferConflict {
  jobId: string
  source: ConflictFile
  target: ConflictFile
  parentBatchId?: string
}

/** What a host can do with archives. */
export interface ArchiveCapabilities {
  canCreateZip: boolean
  canExtractZip: boolean
  canCreateTarGz: boolean
  canExtractTar: boolean
  canExtractTarGz: boolean
  canExtractTarBz2: boolean
  canExtractTarXz: boolean
}

export interface ArchiveEntry {
  path: string
  isDir: boolean
  size?: number
}

export type ArchiveFormat = "zip" | "tar.gz"

/** A local copy of a host's file that is open in a program on this computer. */
export interface WatchedCopy {
  watchId: string
  sessionId: string
  remotePath: string
  localPath: string
  programPath: string
}
type CopyChange = Omit<WatchedCopy, "programPath">

interface OfSession {
  sessionId: string
}
interface AtPath extends OfSession {
  path: string
}
interface OfFolders extends OfSession {
  localPath: string
  remotePath: string
  /** Copies the rest if parts of the folder can't be read. Each of those becomes a failed job. */
  partsMayFail?: boolean
}
interface OfJob {
  jobId: string
}

export interface Files {
  /** With the id of a terminal on the same host, starts in the folder that its shell is in. */
  sftp_open_session(args: { input: ConnectInput & { terminalSessionId?: string } }): FileSession
  sftp_close_session(args: OfSession): null
  /** Returns the folder that the session started in. */
  sftp_get_session_state(args: OfSession): string

  sftp_list_dir(args: AtPath): Listing
  /** Follows links. Returns null if there is nothing at the path that the user may see. */
  sftp_check_exists(args: AtPath): FileEntry | null
  /** Returns the target as the link names it. */
  "sftp.read_link"(args: AtPath): string
  sftp_mkdir(args: AtPath): null
  sftp_create_file(args: AtPath): null
  sftp_rename(args: OfSession & { from: string; to: string }): null
  sftp_delete(args: AtPath): null
  /** `listedUid` is the entry's `uid`. As root, rejects if the file has had another owner since it was listed. */
  sftp_chmod(args: AtPath & { mode: number; listedUid?: number }): null
  /** Text of at most 5 MiB. */
  sftp_read_file(args: AtPath): string
  sftp_write_file(args: AtPath & { content: string }): null

  sftp_enable_elevation(args: OfSession & { password?: string }): Elevation
  sftp_disable_elevation(args: OfSession): FileSession

  sftp_archive_probe_capabilities(args: OfSession): ArchiveCapabilities
  sftp_create_archive(
    args: OfSession & { baseDir: string; sourceNames: string[]; outputName: string; format: ArchiveFormat },
  ): null
  sftp_list_archive_contents(args: OfSession & { archivePath: string }): ArchiveEntry[]
  sftp_extract_archive(args: OfSession & { archivePath: string; destinationDir: string }): null

  sftp_enqueue_upload(
    args: OfSession & {
      localPath: string
      remotePath: string
      parentBatchId?: string
      conflictPolicy?: ConflictPolicy
    },
  ): string
  sftp_enqueue_download(
    args: OfSession & { remotePath: string; localPath: string; parentBatchId?: string },
  ): string
  sftp_enqueue_directory_upload(args: OfFolders): TransferBatch
  sftp_enqueue_directory_download(args: OfFolders): TransferBatch
  sftp_list_jobs(args: OfSession): TransferJob[]
  sftp_list_transfer_batches(args: OfSession): TransferBatch[]
  sftp_clear_finished_jobs(args: OfSession): null
  // With a folder's id, the next four apply to all of its files.
  sftp_pause_job(args: OfJob): null
  sftp_resume_job(args: OfJob): null
  sftp_cancel_job(args: OfJob): null
  sftp_retry_job(args: OfJob): null
  sftp_get_job_conflict(args: OfJob): TransferConflict | null
  /** With `wholeBatch`, the answer also applies to the rest of the job's folder. */
  sftp_resolve_conflict(args: OfJob & { policy: ConflictPolicy; wholeBatch?: boolean }): null

  /** Opens a local copy in a program. The back end never uploads it: see "sftp://file-watcher-changed". */
  sftp_open_with_external(args: OfSession & { remotePath: string; programPath: string }): WatchedCopy
  sftp_list_file_watchers(args: OfSession): WatchedCopy[]
  /** Replaces the copy's content without an event. */
  sftp_write_watched_file(args: { watchId: string; content: string }): null
  sftp_stop_file_watcher(args: { watchId: string }): null

  // This computer's side. "~" is the home folder.
  local_get_home_dir(): string
  /** Only for the main window. Returns the home folder if there is no downloads folder. */
  local_get_downloads_dir(): string
  local_get_drives(): { name: string; path: string }[]
  local_list_dir(args: { path: string }): Listing
  /** Follows all links. */
  local_canonicalize(args: { path: string }): string
  local_get_path_info(args: { path: string }): FileEntry | null
  "local.read_link"(args: { path: string }): string
  local_create_dir(args: { path: string }): null
  local_create_file(args: { path: string }): null
  local_rename(args: { from: string; to: string }): null
  local_delete(args: { path: string }): null
  local_read_text_file(args: { path: string }): string
  /** Only for the main window. Permissions are a number such as 0o600. Without them, an existing file keeps its own. */
  local_write_text_file(args: { path: string; content: string; permissions?: number }): null
  local_create_archive(args: {
    baseDir: string
    sourceNames: string[]
    outputName: string
    format: ArchiveFormat
  }): null
  local_list_archive_contents(args: { archivePath: string }): ArchiveEntry[]
  local_extract_archive(args: { archivePath: string; destinationDir: string }): null
}

export interface FileEvents {
  /** The paths of files that were dropped on this window from another program. The browser's own events don't have
   *  them. */
  "files-dropped": string[]
  /** All jobs that changed within one frame, in their current state. */
  "sftp-jobs-changed": TransferJob[]
  /** A program has saved a copy. The page decides whether to upload it. */
  "sftp://file-watcher-changed": CopyChange & {
    /** The host's file. It differs from `remotePath` if that is a link, because uploads don't follow links. */
    realPath: string
    /** The host's file may have been changed by someone else. */
    hostChanged: boolean
  }
  /** A copy's program has ended. The payload is the watch's id. */
  "sftp://file-watcher-stopped": string
  /** A copy stays on this computer because its last change hasn't reached the host. Sent again after each unlock until
   *  the watch is stopped. */
  "sftp://file-watcher-kept": CopyChange
}
