import { plain } from "../../ui/text"

/** A name or path as it can be shown: what isn't text in it is "�". Commands get the exact one. */
export const plainName = (name: string, most?: number) =>
  plain(name.replace(/[\u{10ff00}-\u{10ffff}]/gu, "�"), most)

export const inFolder = (folder: string, name: string) => `${folder === "/" ? "" : folder}/${name}`
export const folderOf = (path: string) => path.slice(0, path.lastIndexOf("/")) || "/"
export const nameOf = (path: string) => path.slice(path.lastIndexOf("/") + 1)

/** "/home/mira/shop" as "~/shop". */
export const withTilde = (path: string, home: string | null) =>
  home && home !== "/" && (path === home || path.startsWith(`${home}/`))
    ? `~${path.slice(home.length)}`
    : path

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
