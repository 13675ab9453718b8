import type { SessionTab } from "../../backend"
import { until } from "../../ui/stores"
import { changeTab, tabNow, useWorkspace } from "../../workspace/workspace"
import type { FileSystem } from "./fileSystems"
import type { SideName } from "./lists"

/** The last save or rename for each editor, by the editors' ids. */
const turns = new Map<string, Promise<unknown>>()

/** Saves or renames files once earlier saves and renames for these editors have ended. Otherwise, a save that is under way
 *  would create a file again at its old path. */
export function inTurn<Result>(editors: string[], act: () => Promise<Result>): Promise<Result> {
  const turn = Promise.all(editors.map((id) => turns.get(id))).then(act)
  const ended = turn.catch(() => {})
  for (const id of editors) turns.set(id, ended)
  return turn
}

/** Returns the path of the file that a tab edits, if it's among the files of a pane's side. */
function editedPath(tab: SessionTab, pane: SessionTab, side: SideName) {
  if (tab.type !== "file-editor") return null
  const { remotePath, localCurrentDirectory, server } = tab.metadata
  if (side === "local") return remotePath === null ? localCurrentDirectory : null
  return server === pane.metadata.server ? remotePath : null
}

/** Returns the files of a pane's side, whose editors follow them when they or the folders around them are renamed or
 *  moved. */
export function followedByEditors(files: FileSystem, pane: string, side: SideName): FileSystem {
  const tabs = () => Object.values(useWorkspace.getState().tabs)
  const renameAll = async (from: string, to: string) => {
    await files.rename(from, to)
    const here = tabNow(pane)
    for (const tab of here ? tabs() : []) {
      const path = editedPath(tab, here!, side)
      if (!path || !`${path}/`.startsWith(`${from}/`)) continue
      const now = to + path.slice(from.length)
      const metadata = side === "remote" ? { remotePath: now } : { localCurrentDirectory: now }
      await changeTab(tab.id, { metadata })
      const follows = (tab?: SessionTab) => !tab || [now, null].includes(editedPath(tab, here!, side))
      await until(useWorkspace, ({ tabs }) => follows(tabs[tab.id]))
    }
  }
  const rename = (from: string, to: string) => {
    const here = tabNow(pane)
    const isInside = (tab: SessionTab) => `${editedPath(tab, here!, side) ?? ""}/`.startsWith(`${from}/`)
    const editors = here ? tabs().filter(isInside) : []
    return inTurn(
      editors.map(({ id }) => id),
      () => renameAll(from, to),
    )
  }
  return { ...files, rename }
}
