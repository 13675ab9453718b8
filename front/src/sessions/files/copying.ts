import { type Carried, type Direction, type FileEntry, call, kindOf } from "../../backend"
import { inFolder } from "../../ui/paths"
import { surprise } from "../../ui/surprise"
import { withoutContext } from "../../ui/text"
import { isRoot, tabNow, useWorkspace } from "../../workspace/workspace"
import { type SideName, listsOf } from "./lists"
import { failureOf, keyOf } from "./transferTally"
import { redrawTransfers, tallyOf, tellArrived } from "./transfers"

/** Copies entries into a folder on the other side, in this pane or another one. */
export async function copyTo(carried: Carried, pane: string, side: SideName, path?: string) {
  const target = listsOf(pane)[side]
  const fail = (reason: unknown) => target.fail(reason)
  if (carried.side === side) return fail("You can only copy files between this computer and a host.")
  const { sftpSessionId } = tabNow(side === "remote" ? pane : carried.pane) ?? {}
  if (!sftpSessionId) return fail("The tab you copied these files from is closed.")
  if (path === undefined && !(await target.arrive())) return
  if (path === undefined && target.now.path === null) return fail("First open the folder to copy to.")
  const direction = side === "remote" ? "upload" : "download"
  await copyEntries(sftpSessionId, direction, carried.entries, path ?? target.now.realPath).catch(fail)
}

/** The last copy. Until the user can have noticed that it has begun, repeating it is an accidental second key press. */
let last = { copy: "", until: 0 }

/** Copies entries into a folder on the other side. Conflicts and failures are shown in the list of transfers. */
export async function copyEntries(
  sessionId: string,
  direction: Direction,
  entries: readonly FileEntry[],
  folder: string,
) {
  const copied = [sessionId, direction, folder, ...entries.map(({ path }) => path)].join("\0")
  if (copied === last.copy && performance.now() < last.until) return
  const begun = (last = { copy: copied, until: Infinity })
  try {
    const copyAll = (entries: readonly FileEntry[]) =>
      Promise.all(entries.map((entry) => copy(sessionId, direction, entry, folder)))
    const folders = entries.filter(({ isDir }) => isDir)
    const files = entries.filter(({ isDir }) => !isDir)
    await Promise.all([copyAll(folders), copyFiles(sessionId, direction, files, folder).then(copyAll)])
  } finally {
    begun.until = performance.now() + surprise
  }
}

/** Copies all files at once, as their tab may leave this window, which may then close. Returns those that must be copied
 *  one by one: links to folders, and files that are refused. */
async function copyFiles(
  sessionId: string,
  direction: Direction,
  entries: readonly FileEntry[],
  folder: string,
) {
  if (entries.length < 2) return entries
  const files = entries.map((entry) => pathsOf(direction, entry, folder))
  const { rows } = tallyOf(sessionId)
  for (const paths of files) rows.delete(keyOf({ direction, ...paths })) // earlier attempts that were refused
  const refused = await call("sftp.enqueue_files", { sessionId, direction, files })
  redrawTransfers()
  return refused.map((index) => entries[index]!)
}

const pathsOf = (direction: Direction, { path, name }: Copied, folder: string) =>
  direction === "upload"
    ? { localPath: path, remotePath: inFolder(folder, name) }
    : { localPath: inFolder(folder, name), remotePath: path }

/** In the back end's words. */
const needsRoot = "This transfer was started as root. Browse as root, then retry it."

const isRootsSession = (sessionId: string) =>
  Object.values(useWorkspace.getState().tabs).some((tab) => tab.sftpSessionId === sessionId && isRoot(tab))

type Copied = Pick<FileEntry, "name" | "path" | "isDir">

async function copy(sessionId: string, direction: Direction, entry: Copied, folder: string) {
  const tally = tallyOf(sessionId)
  const paths = { sessionId, ...pathsOf(direction, entry, folder) }
  const key = keyOf({ direction, ...paths })
  tally.rows.delete(key) // an earlier attempt that was refused

  const asRoot = isRootsSession(sessionId)
  const again = async () => {
    if (!asRoot || isRootsSession(sessionId)) {
      // Someone may have deleted it. For the files of a folder, the back end does so.
      if (direction === "upload") await call("sftp_mkdir", { sessionId, path: folder }).catch(() => {})
      return copy(sessionId, direction, entry, folder)
    }
    tally.refuse(tally.expect(key, entry.name, direction, again), needsRoot)
    return redrawTransfers()
  }
  const copyFolder = async (paths: Paths) => {
    // The back end first scans the folder, which may take a while.
    const row = tally.expect(key, entry.name, direction, again)
    redrawTransfers()
    try {
      const folder = await call(`sftp_enqueue_directory_${direction}`, { ...paths, partsMayFail: true })
      tally.addFolder(folder, Date.now())
      tally.rows.delete(row.id)
      tellArrived({ direction, ...paths })
    } catch (reason) {
      const [errorMessage, errorKind] = [String(reason), kindOf(reason)]
      tally.refuse(row, failureOf({ direction, ...paths, errorMessage, errorKind }), errorKind)
    }
    redrawTransfers()
  }

  if (entry.isDir) return copyFolder(paths)
  try {
    await call(`sftp_enqueue_${direction}`, paths)
  } catch (reason) {
    // A link to a folder is only recognized now.
    if (await isFolder(sessionId, direction, entry.path))
      return copyFolder(await withoutLink(direction, paths))
    tally.refuse(tally.expect(key, entry.name, direction, again), withoutContext(reason), kindOf(reason))
  }
  redrawTransfers()
}

interface Paths {
  sessionId: string
  localPath: string
  remotePath: string
}

/** Folders are uploaded without following links, so the one that the user chose is followed here. */
const withoutLink = async (direction: Direction, paths: Paths): Promise<Paths> =>
  direction === "download"
    ? paths
    : { ...paths, localPath: await call("local_canonicalize", { path: paths.localPath }) }

async function isFolder(sessionId: string, direction: Direction, path: string) {
  const found =
    direction === "upload"
      ? call("local_get_path_info", { path })
      : call("sftp_check_exists", { sessionId, path })
  return !!(await found.catch(() => null))?.isDir
}
