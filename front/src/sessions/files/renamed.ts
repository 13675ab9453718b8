import type { SessionTab } from "../../backend"
import { changeTab, tabNow, useWorkspace } from "../../workspace/workspace"
import type { FileSystem } from "./fileSystems"
import type { SideName } from "./lists"

/** Returns the path of the file that a tab edits, if it's among the files of a pane's side. */
function editedPath(tab: SessionTab, pane: SessionTab, side: SideName) {
  if (tab.type !== "file-editor") return null
  const { remotePath, localCurrentDirectory, server } = tab.metadata
  if (side === "local") return remotePath === null ? localCurrentDirectory : null
  return server === pane.metadata.server ? remotePath : null
}

/** Returns the files of a pane's side, whose editors follow them when they or the folders around them are renamed or
 *  moved. Otherwise, saving would create them again at their old paths. */
export function followedByEditors(files: FileSystem, pane: string, side: SideName): FileSystem {
  const rename = async (from: string, to: string) => {
    await files.rename(from, to)
    const here = tabNow(pane)
    for (const tab of here ? Object.values(useWorkspace.getState().tabs) : []) {
      const path = editedPath(tab, here!, side)
      if (!path || !`${path}/`.startsWith(`${from}/`)) continue
      const now = to + path.slice(from.length)
      const metadata = side === "remote" ? { remotePath: now } : { localCurrentDirectory: now }
      await changeTab(tab.id, { metadata })
    }
  }
  return { ...files, rename }
}
