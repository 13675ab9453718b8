import { type Carried, type FileEntry, kindOf } from "../../backend"
import { folderOf, inFolder, nameOf } from "../../ui/paths"
import { counted, withoutContext } from "../../ui/text"
import { panesHere, tabNow, useWorkspace } from "../../workspace/workspace"
import type { FileSystem } from "./fileSystems"
import { inGroups } from "./inGroups"
import { type SideName, listsOf } from "./lists"

/** Names the computer and the user whose files a list shows now. Entries can be moved between lists with the same
 *  name. After a reconnect, a pane may lead elsewhere. */
export function placeOf(side: SideName, pane: string) {
  if (side === "local") return "this computer"
  const { server, username } = tabNow(pane)?.metadata ?? {}
  return server ? `${username}@${server}` : pane
}

const why = (reason: unknown) =>
  kindOf(reason) === "otherDisk" ? ", which may be on another disk." : `: ${withoutContext(reason)}`

const others = (count: number) => (count ? ` and ${counted(count, "other item")}` : "")

/** Moves entries into a folder of the same computer. Nothing there is replaced: entries whose names exist stay where they
 *  are. Throws a sentence about those that weren't moved, unless `isStopped` says that the user has stopped the rest. */
export async function moveInto(
  files: FileSystem,
  entries: readonly FileEntry[],
  path: string,
  isStopped = () => false,
) {
  const target = await files.list(path)
  const folder = nameOf(target.path) || "/"
  const names = new Set(target.entries.map(({ name }) => name))
  const isInside = (entry: FileEntry) => `${target.path}/`.startsWith(`${entry.path}/`)
  const moving = entries.filter((entry) => folderOf(entry.path) !== target.path)
  const circular = moving.find(isInside)
  const existing = moving.filter((entry) => entry !== circular && names.has(entry.name))
  const free = moving.filter((entry) => entry !== circular && !names.has(entry.name))

  const problems: string[] = []
  if (circular) problems.push(`“${circular.name}” can’t be moved into itself.`)
  const [first] = existing
  if (first)
    problems.push(
      `“${first.name}”${others(existing.length - 1)} already ${existing.length > 1 ? "exist" : "exists"} in “${folder}”.`,
    )
  let left = free.length
  for (const group of inGroups(free)) {
    if (isStopped()) break
    const moved = await Promise.allSettled(
      group.map((entry) => files.rename(entry.path, inFolder(target.path, entry.name))),
    )
    left -= moved.filter(({ status }) => status === "fulfilled").length
    const index = moved.findIndex(({ status }) => status === "rejected")
    if (index < 0) continue
    const { reason } = moved[index] as PromiseRejectedResult
    problems.push(`“${group[index]!.name}”${others(left - 1)} can’t be moved to “${folder}”${why(reason)}`)
    break // the reason probably concerns the others too
  }
  if (problems.length) throw problems.join(" ")
}

/** Moves entries into a folder of the same side, in this pane or another one. */
export async function moveTo({ pane: from, side, entries }: Carried, pane: string, path?: string) {
  const target = listsOf(pane)[side]
  if (path === undefined && !(await target.arrive())) return
  const [first] = entries
  const what = entries.length === 1 ? first!.name : counted(entries.length, "item")
  const chosen = path === undefined ? first!.name : undefined
  let isStopped = false
  await target.act(
    `Moving ${what}`,
    () => moveInto(target.files, entries, path ?? target.now.realPath, () => isStopped),
    chosen,
    inGroups(entries).length > 1 ? () => (isStopped = true) : undefined,
  )
  const isHere = panesHere(useWorkspace.getState()).some(({ id }) => id === from)
  if (from !== pane && isHere) await listsOf(from)[side].refresh()
}
