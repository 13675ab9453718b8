import { type SessionTab, call } from "../../backend"
import { shared } from "../../ui/shared"
import { vaultNow } from "../../start/store"
import { changeTab, storeByPane, tabNow } from "../../workspace/workspace"
import { FileList } from "./fileList"
import { resolvePath } from "./typedPath"
import { remoteFiles, localFiles } from "./fileSystems"
import { followedByEditors } from "./renamed"
import type { Arrival } from "./transfers"

export type SideName = "local" | "remote"
type Lists = Record<SideName, FileList>

export const otherSide = { local: "remote", remote: "local" } as const

/** By pane id. */
const lists = new Map<string, Lists>()
/** The list that was last used in each pane. */
export const useSide = storeByPane<SideName | undefined>()
/** The folder that was last shown in a list of this computer's files. Another vault may belong to another customer,
 *  whose hosts must not get these files. */
const lastFolder = shared<{ vault?: string; path: string }>("local-folder", { path: "~" })

/** Returns the two lists of a pane. */
export function listsOf(pane: string): Lists {
  const known = lists.get(pane)
  if (known) return known
  const made = {
    local: new FileList(followedByEditors(localFiles, pane, "local"), (path) => {
      lastFolder.set({ vault: vaultNow()?.userId, path })
      return changeTab(pane, { metadata: { localCurrentDirectory: path } })
    }),
    remote: new FileList(
      followedByEditors(
        remoteFiles(() => tabNow(pane)!.sftpSessionId!),
        pane,
        "remote",
      ),
      (path) => changeTab(pane, { metadata: { currentDirectory: path } }),
    ),
  }
  made.remote.awaitFiles()
  lists.set(pane, made)
  beginLocal(made.local, tabNow(pane)?.metadata.localCurrentDirectory)
  return made
}

/** Opens the first folder that can be read. */
async function goToFirst(folder: FileList, paths: (string | null | undefined)[]) {
  for (const path of paths) if (path && (await folder.go(resolvePath(path, "/", folder.now.home)))) return
}

async function beginLocal(folder: FileList, path: string | null | undefined) {
  folder.use.setState({ home: await call("local_get_home_dir"), archives: await folder.files.archives() })
  const last = lastFolder.use.getState().value
  await goToFirst(folder, [path, last.vault === vaultNow()?.userId ? last.path : null, "~", "/"])
}

/** Shows the host's files once it's connected: the folder that was shown last, else that of the terminal from which the
 *  tab was opened, else the home folder. Then goes to the path that the user has typed meanwhile. */
export async function beginRemote({ id, sftpSessionId, metadata }: SessionTab) {
  const { remote } = listsOf(id)
  remote.use.setState({ home: metadata.remoteHome })
  const isKnown = remote.now.path !== null && (await remote.go(remote.now.path))
  if (!isKnown) {
    const begin = await call("sftp_get_session_state", { sessionId: sftpSessionId! }).catch(() => null)
    await goToFirst(remote, [metadata.currentDirectory, begin, metadata.remoteHome])
  }
  const { wanted, path, home } = remote.now
  remote.use.setState({ wanted: null })
  if (wanted !== null) await remote.goToTyped(resolvePath(wanted, path ?? "/", home))
  remote.endWaiting(true)
  if (isKnown) return
  remote.use.setState({ archives: await remote.files.archives().catch(() => null) })
}

/** Shows a file or folder that has just been copied, in the lists of its folder. */
export function showArrival({ direction, sessionId, localPath, remotePath }: Arrival) {
  for (const [pane, { local, remote }] of lists)
    if (direction === "download") local.arrived(localPath)
    else if (tabNow(pane)?.sftpSessionId === sessionId) remote.arrived(remotePath)
}

/** Deletes the lists of panes that are no longer in this window. */
export function deleteOldLists(panes: readonly SessionTab[]) {
  for (const pane of lists.keys()) if (!panes.some(({ id }) => id === pane)) lists.delete(pane)
}
