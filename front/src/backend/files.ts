// Files of this computer and of hosts, and what travels between them.
//
// Names are bytes, and pages have them as text: each byte that isn't UTF-8 is the character U+10FF00 plus its value.
// Such a name comes back unchanged; where it's shown, `plainName` stands in for it.

import type { ConnectInput } from "./records"

export interface FileEntry {
  name: string
  path: string
  /** False for a link, wherever it leads: whoever wants to know asks `sftp_check_exists` or `local_get_path_info`. */
  isDir: boolean
  size?: number
  /** Seconds since 1970. */
  modified?: number
  /** As in "rwxr-xr-x". */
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
  /** "elevated" also for who signed in as root. */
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
}

/** A file that would be copied, and the one that is in its way. */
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

/** A host's file that a program of this computer works on, as a copy. */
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
  /** What can't be read in it is a job that has failed, and stops nothing else. */
  partsMayFail?: boolean
}
interface OfJob {
  jobId: string
}

export interface Files {
  /** With the id of a terminal on the host it begins in the folder of that shell. */
  sftp_open_session(args: { input: ConnectInput & { terminalSessionId?: string } }): FileSession
  sftp_close_session(args: OfSession): null
  /** The folder that it began in. */
  sftp_get_session_state(args: OfSession): string

  sftp_list_dir(args: AtPath): Listing
  /** Follows links. Null when there is nothing that the user may see. */
  sftp_check_exists(args: AtPath): FileEntry | null
  /** Where a link says that it leads. */
  "sftp.read_link"(args: AtPath): string
  sftp_mkdir(args: AtPath): null
  sftp_create_file(args: AtPath): null
  sftp_rename(args: OfSession & { from: string; to: string }): null
  sftp_delete(args: AtPath): null
  /** `listedUid` is the entry's `uid`: root refuses what has changed hands since it was listed. */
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
  // With a folder's id the next four concern all of its files.
  sftp_pause_job(args: OfJob): null
  sftp_resume_job(args: OfJob): null
  sftp_cancel_job(args: OfJob): null
  sftp_retry_job(args: OfJob): null
  sftp_get_job_conflict(args: OfJob): TransferConflict | null
  /** With `wholeBatch` the answer holds for the rest of the job's folder too. */
  sftp_resolve_conflict(args: OfJob & { policy: ConflictPolicy; wholeBatch?: boolean }): null

  /** Hands a copy to a program. The back end never uploads it: see "sftp://file-watcher-changed". */
  sftp_open_with_external(args: OfSession & { remotePath: string; programPath: string }): WatchedCopy
  sftp_list_file_watchers(args: OfSession): WatchedCopy[]
  /** Gives the copy new content, which nobody is told of. */
  sftp_write_watched_file(args: { watchId: string; content: string }): null
  sftp_stop_file_watcher(args: { watchId: string }): null

  // This computer's side. "~" is the home folder.
  local_get_home_dir(): string
  /** Only for the main window. The home folder if there is none. */
  local_get_downloads_dir(): string
  local_get_drives(): { name: string; path: string }[]
  local_list_dir(args: { path: string }): Listing
  local_get_path_info(args: { path: string }): FileEntry | null
  "local.read_link"(args: { path: string }): string
  local_create_dir(args: { path: string }): null
  local_create_file(args: { path: string }): null
  local_rename(args: { from: string; to: string }): null
  local_delete(args: { path: string }): null
  local_read_text_file(args: { path: string }): string
  /** Only for the main window. Permissions are like 0o600; without them a file that is there keeps its own. */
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
  /** Files of another program were dropped on this window: their paths, which the page's own events don't tell. */
  "files-dropped": string[]
  /** All jobs that have changed within a frame, as they are now. */
  "sftp-jobs-changed": TransferJob[]
  /** A program has saved a copy: the page uploads it, if the user wants that. */
  "sftp://file-watcher-changed": CopyChange & {
    /** The host's file. It isn't `remotePath` if that is a link, which no upload follows. */
    realPath: string
    /** Somebody else may have changed the host's file since. */
    hostChanged: boolean
  }
  /** Its program has ended. Carries the watch's id. */
  "sftp://file-watcher-stopped": string
  /** A copy stays on this computer, as its last change hasn't reached the host. Comes again with each unlock of the
   *  vault until the watch is stopped. */
  "sftp://file-watcher-kept": CopyChange
}
