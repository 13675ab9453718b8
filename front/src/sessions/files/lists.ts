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

/** By the panes' ids. */
const lists = new Map<string, Lists>()
/** Which list of a pane was used last. */
export const useSide = create<Record<string, SideName | undefined>>(() => ({}))
/** Where the last list of this computer's files stood. */
const lastFolder = shared("local-folder", "~")

/** The two lists of a pane. */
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

/** Shows the first of some folders that can be read. */
async function goToFirst(folder: Folder, paths: (string | null | undefined)[]) {
  for (const path of paths) if (path && (await folder.go(meant(path, "/", folder.now.home)))) return
}

async function beginHere(folder: Folder, path: string | null | undefined) {
  folder.use.setState({ home: await call("local_get_home_dir"), archives: await folder.place.archives() })
  await goToFirst(folder, [path, lastFolder.use.getState().value, "~", "/"])
}

/** Shows the host's files once there is a way to them: where they were shown last, where the terminal stands from
 *  which they were opened, or at home. */
export async function beginThere({ id, sftpSessionId, metadata }: SessionTab) {
  const { there } = listsOf(id)
  there.use.setState({ home: metadata.remoteHome })
  if (there.now.path !== null && (await there.go(there.now.path))) return
  const sessionId = sftpSessionId!
  const begin = await call("sftp_get_session_state", { sessionId })
  await goToFirst(there, [metadata.currentDirectory, begin, metadata.remoteHome])
  there.use.setState({ archives: await there.place.archives().catch(() => null) })
}

/** A file has been copied: it shows in the lists of its folder. */
export function showArrival({ direction, sessionId, localPath, remotePath }: TransferJob) {
  for (const [pane, { here, there }] of lists)
    if (direction === "download") here.arrived(localPath)
    else if (tabNow(pane)?.sftpSessionId === sessionId) there.arrived(remotePath)
}

/** Forgets the lists of panes that this window hasn't any more. */
export function keepLists(panes: readonly SessionTab[]) {
  for (const pane of lists.keys()) {
    if (panes.some(({ id }) => id === pane)) continue
    lists.delete(pane)
    for (const about of ["here", "there", "root"]) closeQuestion(`${pane}-${about}`)
  }
}
