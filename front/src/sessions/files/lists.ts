import { create } from "zustand"

import { type SessionTab, type TransferJob, call } from "../../backend"
import { closeQuestion } from "../../ui/questions"
import { shared } from "../../ui/shared"
import { changeTab, tabNow } from "../../workspace/workspace"
import { Folder } from "./folder"
import { meant } from "./typedPath"
import { otherEnd, thisComputer } from "./places"

export type SideName = "here" | "there"
type Lists = Record<SideName, Folder>

export const otherSide = { here: "there", there: "here" } as const

/** By pane id. */
const lists = new Map<string, Lists>()
/** The list that was last used in each pane. */
export const useSide = create<Record<string, SideName | undefined>>(() => ({}))
/** The folder that was last shown in a list of this computer's files. */
const lastFolder = shared("local-folder", "~")

/** Returns the two lists of a pane. */
export function listsOf(pane: string): Lists {
  const known = lists.get(pane)
  if (known) return known
  const made = {
    here: new Folder(thisComputer, (path) => {
      lastFolder.set(path)
      return changeTab(pane, { metadata: { localCurrentDirectory: path } })
    }),
    there: new Folder(
      otherEnd(() => tabNow(pane)!.sftpSessionId!),
      (path) => changeTab(pane, { metadata: { currentDirectory: path } }),
    ),
  }
  lists.set(pane, made)
  beginHere(made.here, tabNow(pane)?.metadata.localCurrentDirectory)
  return made
}

/** Opens the first folder that can be read. */
async function goToFirst(folder: Folder, paths: (string | null | undefined)[]) {
  for (const path of paths) if (path && (await folder.go(meant(path, "/", folder.now.home)))) return
}

async function beginHere(folder: Folder, path: string | null | undefined) {
  folder.use.setState({ home: await call("local_get_home_dir"), archives: await folder.place.archives() })
  await goToFirst(folder, [path, lastFolder.use.getState().value, "~", "/"])
}

/** Shows the host's files once it's connected: the folder that was shown last, else that of the terminal from which the
 *  tab was opened, else the home folder. */
export async function beginThere({ id, sftpSessionId, metadata }: SessionTab) {
  const { there } = listsOf(id)
  there.use.setState({ home: metadata.remoteHome })
  if (there.now.path !== null && (await there.go(there.now.path))) return
  const sessionId = sftpSessionId!
  const begin = await call("sftp_get_session_state", { sessionId })
  await goToFirst(there, [metadata.currentDirectory, begin, metadata.remoteHome])
  there.use.setState({ archives: await there.place.archives().catch(() => null) })
}

/** Shows a file that has just been copied, in the lists of its folder. */
export function showArrival({ direction, sessionId, localPath, remotePath }: TransferJob) {
  for (const [pane, { here, there }] of lists)
    if (direction === "download") here.arrived(localPath)
    else if (tabNow(pane)?.sftpSessionId === sessionId) there.arrived(remotePath)
}

/** Deletes the lists of panes that are no longer in this window. */
export function keepLists(panes: readonly SessionTab[]) {
  for (const pane of lists.keys()) {
    if (panes.some(({ id }) => id === pane)) continue
    lists.delete(pane)
    for (const about of ["here", "there", "root"]) closeQuestion(`${pane}-${about}`)
  }
}
