import {
  type ArchiveAbilities,
  type ArchiveEntry,
  type ArchiveFormat,
  type FileEntry,
  type RemoteListing,
  call,
} from "../../backend"

interface Packing {
  baseDir: string
  sourceNames: string[]
  outputName: string
  format: ArchiveFormat
}
interface Unpacking {
  archivePath: string
  destinationDir: string
}

/** The files of this computer or a host. */
export interface FileSystem {
  list: (path: string) => Promise<RemoteListing>
  /** Follows links. Returns null if the file doesn't exist. */
  stat: (path: string) => Promise<FileEntry | null>
  /** Returns the target of a link as it was written. */
  readLink: (path: string) => Promise<string>
  makeFolder: (path: string) => Promise<unknown>
  makeFile: (path: string) => Promise<unknown>
  rename: (from: string, to: string) => Promise<unknown>
  remove: (path: string) => Promise<unknown>
  /** Makes what remove() is deleting fail as cancelled: these paths, or all of a host. */
  stopRemoving: (paths: string[]) => Promise<unknown>
  readText: (path: string) => Promise<string>
  archives: () => Promise<ArchiveAbilities>
  /** Lists the contents of an archive. */
  contents: (archivePath: string) => Promise<ArchiveEntry[]>
  /** Makes contents() fail as cancelled. */
  stopContents: (archivePath: string) => Promise<unknown>
  pack: (packing: Packing) => Promise<unknown>
  unpack: (unpacking: Unpacking) => Promise<unknown>
}

const every: ArchiveAbilities = {
  canCreateZip: true,
  canExtractZip: true,
  canCreateTarGz: true,
  canExtractTar: true,
  canExtractTarGz: true,
  canExtractTarBz2: true,
  canExtractTarXz: true,
}

export const localFiles: FileSystem = {
  list: (path) => call("local_list_dir", { path }),
  stat: (path) => call("local_get_path_info", { path }),
  readLink: (path) => call("local.read_link", { path }),
  makeFolder: (path) => call("local_create_dir", { path }),
  makeFile: (path) => call("local_create_file", { path }),
  rename: (from, to) => call("local_rename", { from, to }),
  remove: (path) => call("local_delete", { path }),
  stopRemoving: (paths) => call("local.stop_deleting", { paths }),
  readText: (path) => call("local_read_text_file", { path }),
  archives: () => Promise.resolve(every),
  contents: (archivePath) => call("local_list_archive_contents", { archivePath }),
  stopContents: (archivePath) => call("archive.stop_listing", { archivePath }),
  pack: (packing) => call("local_create_archive", packing),
  unpack: (unpacking) => call("local_extract_archive", unpacking),
}

/** Returns the files of a session's host. `session` is called each time, as a list exists before its
 *  session does. */
export function remoteFiles(session: () => string): FileSystem {
  const inSession = <Args extends object>(args: Args) => ({ sessionId: session(), ...args })
  return {
    list: (path) => call("sftp_list_dir", inSession({ path })),
    stat: (path) => call("sftp_check_exists", inSession({ path })),
    readLink: (path) => call("sftp.read_link", inSession({ path })),
    makeFolder: (path) => call("sftp_mkdir", inSession({ path })),
    makeFile: (path) => call("sftp_create_file", inSession({ path })),
    rename: (from, to) => call("sftp_rename", inSession({ from, to })),
    remove: (path) => call("sftp_delete", inSession({ path })),
    stopRemoving: () => call("sftp.stop_deleting", inSession({})),
    readText: (path) => call("sftp_read_file", inSession({ path })),
    archives: () => call("sftp_archive_probe_capabilities", inSession({})),
    contents: (archivePath) => call("sftp_list_archive_contents", inSession({ archivePath })),
    stopContents: (archivePath) => call("archive.stop_listing", inSession({ archivePath })),
    pack: (packing) => call("sftp_create_archive", inSession(packing)),
    unpack: (unpacking) => call("sftp_extract_archive", inSession(unpacking)),
  }
}
