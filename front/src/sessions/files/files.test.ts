import { expect, test, vi } from "vitest"

import type { FileEntry } from "../../backend"
import { type Choice, choose, goTo, kept, noChoice } from "./choice"
import { changeText, sizeText } from "./figures"
import { Folder } from "./folder"
import { meant, plainName, withTilde } from "./names"
import { arranged } from "./order"
import type { Place } from "./places"

const file = (name: string, more: Partial<FileEntry> = {}): FileEntry => ({
  name,
  path: `/srv/${name}`,
  isDir: false,
  isHidden: name.startsWith("."),
  ...more,
})
const rows = ["a", "b", "c", "d"].map((name) => file(name))
const none = { shiftKey: false, ctrlKey: false }
const shift = { shiftKey: true, ctrlKey: false }
const ctrl = { shiftKey: false, ctrlKey: true }
const chosen = ({ all }: Choice) => [...all].sort().join("")

test("rows are chosen as in any file manager", () => {
  let now = choose(rows, noChoice, "b", none, false)
  expect(chosen(now)).toBe("b")
  now = choose(rows, now, "d", shift, true)
  expect(chosen(now)).toBe("bcd")
  now = choose(rows, now, "a", shift, true) // from where it began
  expect(chosen(now)).toBe("ab")
  now = choose(rows, now, "d", ctrl, false)
  expect(chosen(now)).toBe("abd")
  now = choose(rows, now, "c", ctrl, true) // only goes there
  expect([now.at, chosen(now)]).toEqual(["c", "abd"])
  expect(kept(now, rows, [rows[1]!, rows[3]!])).toMatchObject({ at: "d", all: new Set(["b", "d"]) })
})

test("folders stay first, whatever the order", () => {
  const entries = [
    file("old", { isDir: true }),
    file(".git", { isDir: true }),
    file("x", { size: 9 }),
    file("y", { size: 1 }),
  ]
  const names = (by: "name" | "size", down: boolean, hidden = false) =>
    arranged(entries, { by, down }, hidden).map(({ name }) => name)
  expect(names("name", false)).toEqual(["old", "x", "y"])
  expect(names("name", true, true)).toEqual([".git", "old", "y", "x"])
  expect(names("size", false)).toEqual(["old", "y", "x"])
})

test.each([
  ["~/shop", "/home/me/shop"],
  ["~", "/home/me"],
  ["../b//c/.", "/srv/b/c"],
  ["/", "/"],
  ["~x", "/srv/a/~x"],
])("%s means %s", (typed, path) => expect(meant(typed, "/srv/a", "/home/me")).toBe(path))

test("what is shown of names, sizes and times", () => {
  expect(plainName("caf\u{10ffe9}\n.txt")).toBe("caf� .txt")
  expect(withTilde("/home/mean", "/home/me")).toBe("/home/mean")
  expect([0, 999, 999_960, 14_200, 4_900_000].map(sizeText)).toEqual([
    "0 B",
    "999 B",
    "1.0 MB",
    "14.2 KB",
    "4.9 MB",
  ])
  const now = new Date("2026-12-31T15:00")
  const shown = ["2026-12-31T13:52", "2026-12-29T09:31", "2026-03-04T10:00", "2024-03-04T10:00"].map((time) =>
    changeText(new Date(time).getTime() / 1000, now.getTime()),
  )
  expect(shown).toEqual(["today 13:52", "29 Dec 09:31", "4 Mar", "4 Mar 2024"])
})

test("letters find a name, and what no name has begins another one", async () => {
  const entries = ["draft", "notes", "read me"].map((name) => file(name))
  const place = { list: (path: string) => Promise.resolve({ path, entries }) } as Partial<Place> as Place
  const folder = new Folder(place, () => {})
  await folder.go("/srv")
  const type = (text: string, time: number) => [...text].forEach((letter) => folder.type(letter, time))
  type("no", 5000)
  expect(folder.targets()[0]!.name).toBe("notes")
  type("dr", 5100)
  expect(folder.targets()[0]!.name).toBe("draft")
  type("read m", 9000)
  expect(folder.targets()[0]!.name).toBe("read me")
  type(" ", 12_000)
  expect(chosen(folder.now.choice)).toBe("read me")
})

test("a folder that can't be read changes nothing, and a slow answer comes too late", async () => {
  const list = vi.fn((path: string) =>
    path === "/slow"
      ? new Promise<never>((_, fail) => setTimeout(fail, 20, "too late"))
      : path === "/root"
        ? Promise.reject("Permission denied")
        : Promise.resolve({ path, entries: rows }),
  )
  const folder = new Folder({ list } as Partial<Place> as Place, () => {})
  await folder.go("/srv")
  folder.choose(goTo("c"))
  await folder.go("/root")
  expect(folder.now).toMatchObject({ path: "/srv", problem: "Permission denied", choice: { at: "c" } })
  const slow = folder.go("/slow")
  const etc = folder.go("/etc")
  await folder.refresh() // what arrives holds nobody back
  await Promise.all([slow, etc])
  expect(folder.now).toMatchObject({ path: "/etc", problem: null })
})
