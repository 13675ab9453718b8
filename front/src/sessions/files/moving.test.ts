import { expect, test } from "vitest"

import { refusal } from "../../../stand-in/part"
import type { FileEntry } from "../../backend"
import { folderOf, nameOf } from "../../ui/paths"
import { moveInto } from "./moving"
import type { FileSystem } from "./fileSystems"

const entry = (path: string): FileEntry => ({ name: nameOf(path), path, isDir: false, isHidden: false })

/** Moves files in a folder tree that may have links to folders, and returns the tree with the error message. */
async function move(files: string[], chosen: string[], to: string, links: Record<string, string> = {}) {
  const system = {
    list: (path: string) => {
      const real = links[path] ?? path
      return Promise.resolve({
        path: real,
        entries: files.filter((file) => folderOf(file) === real).map(entry),
      })
    },
    rename: (from: string, to: string) => {
      if (from.endsWith("locked")) return Promise.reject("Failed to rename: IO error: Permission denied")
      if (to.startsWith("/media/")) return Promise.reject(refusal("otherDisk", "Failed to rename: Failure"))
      files = files.map((file) => (file === from ? to : file))
      return Promise.resolve(null)
    },
  } as Partial<FileSystem> as FileSystem
  const problem = await moveInto(system, chosen.map(entry), to).then(
    () => null,
    (reason) => reason,
  )
  return { files, problem }
}

test("files move into another folder, except those whose names exist there", async () => {
  const files = ["/srv/a", "/srv/b", "/srv/c", "/srv/old", "/srv/old/a", "/srv/old/b"]
  expect(await move(files, ["/srv/a", "/srv/b", "/srv/c"], "/srv/old")).toEqual({
    files: ["/srv/a", "/srv/b", "/srv/old/c", "/srv/old", "/srv/old/a", "/srv/old/b"],
    problem: "“a” and 1 other item already exist in “old”.",
  })
})

test("a folder doesn't move into itself, whatever the path to it", async () => {
  const files = ["/srv/old", "/srv/old/deep", "/srv/older"]
  const links = { "/latest": "/srv/old/deep" }
  expect(await move(files, ["/srv/old", "/srv/older"], "/latest", links)).toEqual({
    files: ["/srv/old", "/srv/old/deep", "/srv/old/deep/older"],
    problem: "“old” can’t be moved into itself.",
  })
})

test("pasting where the files are changes nothing, and a refused move says why", async () => {
  expect(await move(["/a"], ["/a"], "/")).toEqual({ files: ["/a"], problem: null })
  expect((await move(["/locked"], ["/locked"], "/b")).problem).toBe(
    "“locked” can’t be moved to “b”: Permission denied",
  )
  expect((await move(["/a"], ["/a"], "/media/usb")).problem).toBe(
    "“a” can’t be moved to “usb”, which may be on another disk.",
  )
})
