import { inFolder, plainName } from "../../ui/paths"

/** Returns a path as its field shows it, with each name made printable. */
export const shownPath = (path: string) =>
  path
    .split("/")
    .map((name) => plainName(name, 4096))
    .join("/")

/** Returns the path that the user typed. Names that weren't edited keep their exact characters, which the field may not
 *  show. */
export function exactPath(typed: string, path: string): string {
  const names = path.split("/")
  return typed
    .split("/")
    .map((name, index) => (name === shownPath(names[index] ?? "") ? (names[index] ?? "") : name))
    .join("/")
}

/** Resolves a typed path: relative to the current folder, with "~" for the home folder. */
export function resolvePath(typed: string, folder: string, home: string | null): string {
  const path =
    home && /^~(\/|$)/.test(typed)
      ? home + typed.slice(1)
      : typed.startsWith("/")
        ? typed
        : inFolder(folder, typed)
  const parts: string[] = []
  for (const part of path.split("/"))
    if (part === "..") parts.pop()
    else if (part && part !== ".") parts.push(part)
  return `/${parts.join("/")}`
}
