import { create } from "zustand"

import type { FileEntry } from "../../backend"
import { tabNow } from "../../workspace/workspace"
import { type SideName, listsOf } from "./lists"
import { copyEntries } from "./transfers"

/** Entries to copy, with the list that they are in. */
export interface Copied {
  pane: string
  side: SideName
  entries: readonly FileEntry[]
}

/** The entries that were last copied with Ctrl+C. */
export const useCopied = create<{ copied: Copied | null }>(() => ({ copied: null }))

/** Copies entries into a folder on the other side, in this pane or another one. */
export async function copyTo(copied: Copied, pane: string, side: SideName, path?: string) {
  const target = listsOf(pane)[side]
  const fail = (problem: unknown) => target.use.setState({ problem: String(problem) })
  if (copied.side === side) return fail("You can only copy files between this computer and a host.")
  const { sftpSessionId } = tabNow(side === "remote" ? pane : copied.pane) ?? {}
  if (!sftpSessionId) return fail("The tab you copied these files from is closed.")
  const direction = side === "remote" ? "upload" : "download"
  await copyEntries(sftpSessionId, direction, copied.entries, path ?? target.now.realPath).catch(fail)
}
