import { type FileEntry, call } from "../../backend"
import { plainName } from "../../ui/paths"
import { firstOf, withoutContext } from "../../ui/text"
import { inGroups } from "./inGroups"

/** A change to the permissions of several files. */
export interface ModeChange {
  /** The permissions that change. The others stay as they are in each file. */
  mask: number
  /** What those become. */
  mode: number
}

export const noChange: ModeChange = { mask: 0, mode: 0 }
export const allTo = (mode: number): ModeChange => ({ mask: 0o777, mode })

/** Reads permissions as lists show them: "rwxr-xr-x". */
export const modeOf = (permissions = "") =>
  [...permissions].reduce((mode, sign) => mode * 2 + Number(sign !== "-"), 0)
export const octal = (mode: number) => mode.toString(8).padStart(3, "0")

/** Returns which permissions all files have, and which ones any of them has. */
export function shared(modes: readonly number[], { mask, mode }: ModeChange = noChange) {
  const changed = modes.map((before) => (before & ~mask) | mode)
  return {
    all: changed.reduce((all, one) => all & one, 0o777),
    any: changed.reduce((any, one) => any | one, 0),
  }
}

/** Gives a permission to all files, then takes it from all. If only some of them had it, the next press leaves it to
 *  each as it was. */
export function press(modes: readonly number[], change: ModeChange, bit: number): ModeChange {
  const { mask, mode } = change
  const before = shared(modes)
  if (shared(modes, change).all & bit) return { mask: mask | bit, mode: mode & ~bit }
  if (mask & before.any & ~before.all & bit) return { mask: mask & ~bit, mode }
  return { mask: mask | bit, mode: mode | bit }
}

/** Changes the permissions of files on a host. Tries all of them, and then rejects if some have failed, with their names
 *  and a line for each reason. */
export async function changeModes(sessionId: string, entries: readonly FileEntry[], change: ModeChange) {
  const failed = new Map<string, string[]>()
  const changeOne = ({ name, path, uid }: FileEntry) =>
    call("sftp_chmod", { sessionId, path, ...change, ...(uid !== undefined && { listedUid: uid }) }).catch(
      (error) => {
        const reason = withoutContext(error).replace(`: ${path}`, "") // so that files with the same one share a line
        failed.set(reason, [...(failed.get(reason) ?? []), plainName(name)])
      },
    )
  for (const group of inGroups(entries)) await Promise.all(group.map(changeOne))
  if (failed.size)
    throw [...failed]
      .map(([reason, names]) => `Couldn’t change permissions of ${firstOf(names)}: ${reason}`)
      .join("\n")
}
