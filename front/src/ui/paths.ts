import { plain } from "./text"

/** A name or path as it can be shown: what isn't text in it is "�". Commands get the exact one. */
export const plainName = (name: string, most?: number) =>
  plain(name.replace(/[\u{10ff00}-\u{10ffff}]/gu, "�"), most)

export const nameOf = (path: string) => path.slice(path.lastIndexOf("/") + 1)
export const folderOf = (path: string) => path.slice(0, path.lastIndexOf("/")) || "/"
export const inFolder = (folder: string, name: string) => `${folder === "/" ? "" : folder}/${name}`

/** "/home/mira/shop" as "~/shop". */
export const withTilde = (path: string, home: string | null) =>
  home && home !== "/" && (path === home || path.startsWith(`${home}/`))
    ? `~${path.slice(home.length)}`
    : path
