import { plain } from "./text"

/** Returns a name or path for display, with "�" for characters that can't be shown. Commands need the original. */
export const plainName = (name: string, most?: number) =>
  plain(name.replace(/[\u{10ff00}-\u{10ffff}]/gu, "�"), most)

export const nameOf = (path: string) => path.slice(path.lastIndexOf("/") + 1)
export const folderOf = (path: string) => path.slice(0, path.lastIndexOf("/")) || "/"
export const inFolder = (folder: string, name: string) => `${folder === "/" ? "" : folder}/${name}`

/** Returns "/home/mira/shop" as "~/shop". */
export const withTilde = (path: string, home: string | null) =>
  home && home !== "/" && (path === home || path.startsWith(`${home}/`))
    ? `~${path.slice(home.length)}`
    : path
