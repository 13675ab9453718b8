import { type FileEntry, type SessionTab, call } from "../../backend"
import type { Action, Actions } from "../../ui/actions"
import { holdKeys } from "../../ui/heldKeys"
import { Question } from "../../ui/Question"
import { counted, plain } from "../../ui/text"
import { plainName } from "../../ui/paths"
import { isRoot } from "../../workspace/workspace"
import { copyTo } from "./copying"
import { inGroups } from "./inGroups"
import { openEntry } from "./openEntry"
import { archiving } from "./archiving"
import { askBelow } from "./askBelow"
import { copy, cut, paste, useClipboard } from "./clipboard"
import { toggle } from "../../ui/choice"
import { useDrives } from "./drives"
import { type SideName, listsOf, otherSide } from "./lists"
import { openWith } from "./openWith"
import { toggleHidden, useHidden } from "./order"
import { AffectedFiles, type Owner } from "./AffectedFiles"
import { Permissions } from "./Permissions"

const ownerOf = (tab: SessionTab, side: SideName): Owner => ({
  host: side === "remote" ? plain(tab.title) : null,
  user: plain(tab.metadata.username ?? ""),
  isRoot: side === "remote" && isRoot(tab),
})

const toTrash = (path: string) => call("local.trash", { path })

async function askToRemove(tab: SessionTab, side: SideName) {
  const folder = listsOf(tab.id)[side]
  const entries = folder.targets()
  const [first] = entries
  if (!first) return
  const isLocal = side === "local"
  const hasTrash =
    isLocal && (await holdKeys(call("local.has_trash", { path: first.path }).catch(() => false)))
  askBelow(tab.id, side, (close) => {
    const removing = (remove: (path: string) => Promise<unknown>) => async () => {
      close()
      const paths = entries.map(({ path }) => path)
      const groups = inGroups(paths)
      let isStopped = false
      const work = async () => {
        let failure: PromiseRejectedResult | undefined
        for (const group of groups) {
          const results = await Promise.allSettled(group.map(remove))
          const failures = results.filter((result) => result.status === "rejected")
          failure ??= failures[0]
          // If all of them failed, the reason probably concerns the others too.
          if (isStopped || failures.length === group.length) break
        }
        if (failure) throw failure.reason
      }
      const stop = () => {
        isStopped = true
        return folder.files.stopRemoving(paths)
      }
      // Root's deletions are scripts on the host. Those that have begun can't be stopped.
      const canStop = !ownerOf(tab, side).isRoot || groups.length > 1
      await folder.act("Deleting files", work, undefined, canStop ? stop : undefined)
    }
    const what = entries.length > 1 ? counted(entries.length, "item") : plainName(first.name)
    const cancel = { label: "Cancel", keys: "Escape", act: close }
    return (
      <Question
        title={`Delete ${what}${isLocal && !hasTrash ? " permanently" : ""}?`}
        main={hasTrash ? { label: "Move to trash", act: removing(toTrash) } : cancel}
        others={[hasTrash && cancel]}
        danger={{ label: isLocal ? "Delete permanently" : "Delete", act: removing(folder.files.remove) }}
      >
        <AffectedFiles does="Deletes" withContents entries={entries} owner={ownerOf(tab, side)} />
      </Question>
    )
  })
}

async function changePermissions(tab: SessionTab) {
  const folder = listsOf(tab.id).remote
  /** A link's own permissions mean nothing, and a change applies to its target. */
  const withTarget = async (entry: FileEntry) => {
    const target = entry.isLink && (await folder.files.stat(entry.path).catch(() => null))
    return target ? { ...entry, permissions: target.permissions, hasSetId: target.hasSetId } : entry
  }
  const entries = await holdKeys(Promise.all(folder.targets().map(withTarget)))
  if (!entries.length) return
  askBelow(tab.id, "remote", (close) => (
    <Permissions
      sessionId={tab.sftpSessionId!}
      entries={entries}
      owner={ownerOf(tab, "remote")}
      close={close}
      done={() => folder.refresh()}
    />
  ))
}

export const editPath = (pane: string, side: SideName): Action => ({
  label: "Go to path",
  keys: "Ctrl+L",
  act: () =>
    document.querySelector<HTMLElement>(`[data-pane="${pane}"] [data-side=${side}] [data-path]`)!.focus(),
})

/** Returns the actions that are available in a list. */
export function listActions(tab: SessionTab, side: SideName, isConnected: boolean): Actions[] {
  const { id, title } = tab
  const folder = listsOf(id)[side]
  const { choice, path } = folder.now
  const entries = folder.targets()
  const at = folder.rows().find(({ name }) => name === choice.at)
  const one = entries.length === 1 && entries[0]!
  const { carried } = useClipboard.getState()
  const other = side === "local" ? plain(title) : "this computer"
  return [
    [
      at && { label: "Open", keys: "Enter", act: () => openEntry(id, side, at) },
      at && !at.isDir && { label: "Edit", keys: "F4", act: () => openEntry(id, side, at) },
      one &&
        !one.isDir &&
        side === "remote" && { label: "Open with…", act: () => openWith(tab.sftpSessionId!, one) },
      !!entries.length && {
        label: `Copy to ${other}`,
        keys: "F5",
        act: () =>
          isConnected
            ? copyTo({ pane: id, side, entries }, id, otherSide[side])
            : folder.fail(`You can copy files once ${title} is connected.`),
      },
      one && { label: "Rename", keys: "F2", act: () => folder.use.setState({ naming: { ...one } }) },
      !!entries.length && side === "remote" && { label: "Permissions", act: () => changePermissions(tab) },
      ...archiving(id, side),
      !!entries.length && { label: "Delete", keys: "Delete", act: () => askToRemove(tab, side) },
    ],
    [
      !!entries.length && { label: "Cut", keys: "Ctrl+X", act: () => cut({ pane: id, side, entries }) },
      !!entries.length && { label: "Copy", keys: "Ctrl+C", act: () => copy({ pane: id, side, entries }) },
      carried && path !== null && { label: "Paste", keys: "Ctrl+V", act: () => paste(carried, id, side) },
      at && {
        label: choice.all.has(at.name) ? "Deselect" : "Select",
        keys: "Ctrl+Space",
        act: () => folder.choose(toggle(choice, at.name)),
      },
      { label: "Select all", keys: "Ctrl+A", act: () => folder.chooseAll() },
    ],
    [
      path !== null && { label: "New folder", keys: "F7", act: () => folder.make(true) },
      path !== null && { label: "New file", act: () => folder.make(false) },
    ],
    [
      path !== null && path !== "/" && { label: "Parent folder", keys: "Backspace", act: () => folder.up() },
      editPath(id, side),
      ...(side === "local" ? useDrives.getState().drives : [])
        .filter((drive) => drive.path !== path)
        .map((drive) => ({ label: `Go to ${plainName(drive.name)}`, act: () => folder.go(drive.path) })),
      { label: "Refresh", keys: "Ctrl+R", act: () => folder.refresh() },
      {
        label: useHidden.getState().value ? "Hide hidden files" : "Show hidden files",
        keys: "Ctrl+H",
        act: toggleHidden,
      },
    ],
  ]
}
