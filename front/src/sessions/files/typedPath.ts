import { inFolder, plainName } from "../../ui/paths"

/** A path as it's shown in a field, name by name. */
export const shownPath = (path: string) =>
  path
    .split("/")
    .map((name) => plainName(name, 4096))
    .join("/")

/** What somebody wrote in place of a shown path: the names that were left as they are stay the exact ones. */
export function exactPath(typed: string, path: string): string {
  const names = path.split("/")
  return typed
    .split("/")
    .map((name, index) => (name === shownPath(names[index] ?? "") ? (names[index] ?? "") : name))
    .join("/")
}

/** The path that somebody means who is in a folder. */
export function meant(typed: string, folder: string, home: string | null): string {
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
