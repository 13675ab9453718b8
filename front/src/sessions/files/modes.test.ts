import { expect, test, vi } from "vitest"

import { bridge } from "../../../stand-in/backend"
import { allTo, changeModes, modeOf, noChange, press, shared } from "./modes"

test("a press on a permission changes only that one in each file", () => {
  const modes = ["rw-r--r--", "rwxrwx---", "rw-------"].map(modeOf)
  const groupWrites = 0o020
  const given = press(modes, noChange, groupWrites)
  expect(given).toEqual({ mask: 0o020, mode: 0o020 })
  expect(shared(modes, given)).toEqual({ all: 0o620, any: 0o774 })
  const taken = press(modes, given, groupWrites)
  expect(taken).toEqual({ mask: 0o020, mode: 0 })
  expect(press(modes, taken, groupWrites)).toEqual(noChange)

  const same = press([0o644, 0o644], noChange, 0o400)
  expect(same).toEqual({ mask: 0o400, mode: 0 })
  expect(press([0o644, 0o644], same, 0o400)).toEqual({ mask: 0o400, mode: 0o400 })
  expect(press(modes, allTo(0o644), 0o001)).toEqual({ mask: 0o777, mode: 0o645 })
})

test("the permissions of all files are changed that can be, and the others are named", async () => {
  const changed: string[] = []
  const invoke = vi.spyOn(bridge, "invoke").mockImplementation((_, args) => {
    const { path } = args as { path: string }
    if (path.endsWith(".conf")) return Promise.reject(`Failed to change permissions: Not a file: ${path}`)
    if (path === "/srv/gone") return Promise.reject("Failed to change permissions: No such file")
    changed.push(path)
    return Promise.resolve(null)
  })
  const entries = ["a.conf", "b.sh", "c.conf", "gone", "d.sh"].map((name) => ({
    name,
    path: `/srv/${name}`,
    isDir: false,
    isHidden: false,
  }))
  await expect(changeModes("files", entries, allTo(0o755))).rejects.toBe(
    "Couldn’t change permissions of a.conf, c.conf: Not a file\n" +
      "Couldn’t change permissions of gone: No such file",
  )
  expect(changed).toEqual(["/srv/b.sh", "/srv/d.sh"])
  invoke.mockRestore()
})
