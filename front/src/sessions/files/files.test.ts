import { afterEach, expect, test, vi } from "vitest"

import { refusal } from "../../../stand-in/part"
import type { FileEntry } from "../../backend"
import { plainName, withTilde } from "../../ui/paths"
import { type Choice, choose, goTo, kept, noChoice } from "../../ui/choice"
import { charactersOf } from "./FileName"
import { FileList } from "./fileList"
import { exactPath, resolvePath, shownPath } from "./typedPath"
import { arranged } from "./order"
import type { FileSystem } from "./fileSystems"

afterEach(() => void vi.useRealTimers())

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
  now = choose(rows, now, "a", shift, true) // from the row where the selection began
  expect(chosen(now)).toBe("ab")
  now = choose(rows, now, "d", ctrl, false)
  expect(chosen(now)).toBe("abd")
  now = choose(rows, now, "c", ctrl, true) // only moves the cursor
  expect([now.at, chosen(now)]).toEqual(["c", "abd"])
  expect(kept(now, rows, [rows[1]!, rows[3]!])).toMatchObject({ at: "d", all: new Set(["b", "d"]) })
  expect(kept(noChoice, rows, rows)).toBe(noChoice)
})

test("folders stay first in every order, and names sort by their numbers", () => {
  const entries = [
    file("old", { isDir: true }),
    file(".git", { isDir: true }),
    file("x", { size: 9 }),
    file("y", { size: 1 }),
  ]
  const logs = ["log.10", "Log.9", "log.09a", "log"].map((name) => file(name))
  const names = (by: "name" | "size", down: boolean, hidden = false) =>
    arranged(entries, { by, down }, hidden).map(({ name }) => name)
  expect(names("name", false)).toEqual(["old", "x", "y"])
  expect(names("name", true, true)).toEqual(["old", ".git", "y", "x"])
  expect(names("size", false)).toEqual(["old", "y", "x"])
  expect(arranged(logs, { by: "name", down: false }, true).map(({ name }) => name)).toEqual([
    "log",
    "Log.9",
    "log.09a",
    "log.10",
  ])
  const others = ["zebra", "Äpfel", "łódź", "apple"].map((name) => file(name))
  expect(arranged(others, { by: "name", down: false }, true).map(({ name }) => name)).toEqual([
    "Äpfel",
    "apple",
    "łódź",
    "zebra",
  ])
})

test.each([
  ["~/shop", "/home/me/shop"],
  ["~", "/home/me"],
  ["../b//c/.", "/srv/b/c"],
  ["/", "/"],
  ["~x", "/srv/a/~x"],
])("%s means %s", (typed, path) => expect(resolvePath(typed, "/srv/a", "/home/me")).toBe(path))

test("unprintable characters are replaced for display, but kept when a path is edited", () => {
  expect(plainName("caf\u{10ffe9}\n.txt")).toBe("caf� .txt")
  expect(withTilde("/home/mean", "/home/me")).toBe("/home/mean")
  const path = "/srv/caf\u{10ffe9}/ a\nb "
  expect(shownPath(path)).toBe("/srv/caf�/a b")
  expect(exactPath("/srv/caf�/a b", path)).toBe(path)
  expect(exactPath("/srv/caf�/menu/a b", path)).toBe("/srv/caf\u{10ffe9}/menu/a b")
})

test.each([
  ["notes.txt", "notes.txt"],
  ["a b", "a b"],
  [" a b  ", "[·]a b[··]"],
  ["a\n.txt", "a[¶].txt"],
  ["a \tb\n", "a[·→]b[¶]"],
  ["  ", "[··]"],
  ["·", "·"],
])("a list shows the invisible characters of %j", (name, shown) => {
  const marked = charactersOf(name).map(({ text, isSign }) => (isSign ? `[${text}]` : text))
  expect(marked.join("").replaceAll("][", "")).toBe(shown)
})

test("a name that is taken is refused at once, and one that is listed twice shows once", async () => {
  const entries = ["a", "b", "a"].map((name) => file(name))
  const rename = vi.fn(() => Promise.resolve())
  const list = (path: string) => Promise.resolve({ path, entries })
  const folder = new FileList({ list, rename } as Partial<FileSystem> as FileSystem, () => {})
  await folder.go("/srv")
  const [a] = folder.rows()
  expect(folder.rows().map(({ name }) => name)).toEqual(["a", "b"])
  folder.use.setState({ naming: a! })
  expect(folder.name("b")).toBe(false)
  expect(folder.now).toMatchObject({ naming: a, problem: "“b” already exists." })
  expect(folder.name("c")).toBe(true)
  expect(rename).toHaveBeenCalledExactlyOnceWith("/srv/a", "/srv/c")
})

test("letters find a name, and a typo stays at the last match", async () => {
  const entries = ["draft", "many", "notes", "read me"].map((name) => file(name))
  const files = {
    list: (path: string) => Promise.resolve({ path, entries }),
  } as Partial<FileSystem> as FileSystem
  const folder = new FileList(files, () => {})
  await folder.go("/srv")
  const type = (text: string, time: number) => [...text].forEach((letter) => folder.type(letter, time))
  type("no", 5000)
  expect(folder.targets()[0]!.name).toBe("notes")
  type("man", 5100)
  expect(folder.targets()[0]!.name).toBe("notes")
  expect(folder.now.typed).toEqual({ text: "noman", isFound: false })
  type("f", 7000) // inside "draft"
  expect(folder.targets()[0]!.name).toBe("notes")
  type("read m", 9000)
  expect(folder.targets()[0]!.name).toBe("read me")
  type(" ", 12_000)
  expect(chosen(folder.now.choice)).toBe("read me")
})

test("after a name that isn't found, other keys do nothing until the user pauses", async () => {
  const list = (path: string) => Promise.resolve({ path, entries: [file("config"), file("draft")] })
  const folder = new FileList({ list } as Partial<FileSystem> as FileSystem, () => {})
  await folder.go("/srv")
  folder.type("d", 5000)
  expect(folder.ignores("Enter", 5100)).toBe(false)
  folder.endTyping()
  folder.type("s", 6000)
  expect(folder.ignores("Enter", 6900)).toBe(true)
  folder.type("c", 7800) // still the same name
  expect(folder.targets()[0]!.name).toBe("draft")
  expect([folder.ignores("F4", 7900), folder.ignores("Escape", 7900)]).toEqual([true, false])
  folder.type("c", 9000)
  expect(folder.targets()[0]!.name).toBe("config")
  expect(folder.ignores("Enter", 9100)).toBe(false)
})

test("if opening the first folder is cancelled, refreshing opens the home folder", async () => {
  const list = (path: string) => Promise.resolve({ path, entries: rows })
  const folder = new FileList({ list } as Partial<FileSystem> as FileSystem, () => {})
  folder.use.setState({ home: "/home/me" })
  const first = folder.go("/srv")
  folder.stay()
  await first
  expect(folder.now.path).toBe(null)
  await folder.refresh()
  expect(folder.now.path).toBe("/home/me")
})

test("the typed path of a file leads to it", async () => {
  const files = {
    list(path: string) {
      expect(folder.isOpening).toBe(true) // so keys wait
      return path === "/srv"
        ? Promise.resolve({ path, entries: [...rows, file(".env")] })
        : Promise.reject("Failure")
    },
    stat: async (path: string) => (path === "/srv/none" ? null : file(path.slice(5))),
  }
  const folder = new FileList(files as Partial<FileSystem> as FileSystem, () => {})
  for (const name of ["c", ".env"]) {
    expect(await folder.goToTyped(`/srv/${name}`)).toBe(true)
    expect(folder.now).toMatchObject({ path: "/srv", problem: null, choice: { at: name } })
    expect(folder.rows().some((row) => row.name === name)).toBe(true)
  }
  expect(await folder.goToTyped("/srv/none")).toBe(false)
  expect(folder.now.problem).toBe("Failure")
})

test("a new entry is shown even if its name hides it", async () => {
  const entries = [...rows]
  const files = {
    list: async (path: string) => ({ path, entries: [...entries] }),
    makeFile: async () => entries.push(file(".env")),
  }
  const folder = new FileList(files as Partial<FileSystem> as FileSystem, () => {})
  await folder.go("/srv")
  folder.make(false)
  folder.name(".env")
  await vi.waitFor(() => expect(folder.now.choice.at).toBe(".env"))
})

test("changes of other programs appear, and a message stays", async () => {
  const list = vi.fn(async (path: string) => ({ path, entries: rows }))
  const folder = new FileList({ list } as Partial<FileSystem> as FileSystem, () => {})
  await folder.go("/srv")
  await folder.act("Renaming a", () => Promise.reject("Failure"))
  list.mockResolvedValue({ path: "/srv", entries: [] })
  await folder.lookAgain()
  expect(folder.now).toMatchObject({ entries: [], problem: "Failure" })
  list.mockRejectedValueOnce("Failed to list directory: No such file")
  await folder.lookAgain()
  expect(folder.now.problem).toBe("Couldn’t list directory: No such file")
  await folder.lookAgain()
  expect(folder.now.problem).toBe(null)
})

test("new files appear within a minute, however long the last listing took", async () => {
  vi.useFakeTimers()
  const hour = 3_600_000
  const list = vi.fn(async (path: string) => ({ path, entries: rows }))
  const folder = new FileList({ list } as Partial<FileSystem> as FileSystem, () => {})
  await folder.go("/srv")
  list.mockImplementationOnce(async (path) => {
    await new Promise((resolve) => setTimeout(resolve, hour)) // the computer sleeps
    return { path, entries: rows }
  })
  folder.arrived("/srv/first")
  await vi.advanceTimersByTimeAsync(1000)
  folder.arrived("/srv/second")
  await vi.advanceTimersByTimeAsync(hour)
  expect(list).toHaveBeenCalledTimes(2)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(list).toHaveBeenCalledTimes(3)
})

test("a folder that can't be read changes nothing, and a slow answer comes too late", async () => {
  const list = vi.fn((path: string) =>
    path === "/slow"
      ? new Promise<never>((_, fail) => setTimeout(fail, 20, "too late"))
      : path === "/root"
        ? Promise.reject(refusal("noPermission", "Permission denied"))
        : Promise.resolve({ path, entries: rows }),
  )
  const folder = new FileList({ list } as Partial<FileSystem> as FileSystem, () => {})
  await folder.go("/srv")
  folder.choose(goTo("c"))
  await folder.go("/root")
  expect(folder.now).toMatchObject({ path: "/srv", problem: "Permission denied", choice: { at: "c" } })
  expect(folder.deniedPath).toBe("/root")
  await folder.act("Renaming a", () => Promise.reject("Failure"))
  expect(folder.deniedPath).toBe(null)
  await folder.act("Renaming a", () => Promise.reject(refusal("noPermission", "Permission denied")))
  expect(folder.deniedPath).toBe("/srv")
  const slow = folder.go("/slow")
  const etc = folder.go("/etc")
  await folder.refresh() // a refresh doesn't interrupt opening another folder
  await Promise.all([slow, etc])
  expect(folder.now).toMatchObject({ path: "/etc", problem: null })
})

test("an action that the user stops leaves no message", async () => {
  const list = (path: string) => Promise.resolve({ path, entries: rows })
  const folder = new FileList({ list } as Partial<FileSystem> as FileSystem, () => {})
  await folder.go("/srv")
  let stop = () => {}
  const deletion = new Promise((_, fail) => (stop = () => fail(refusal("cancelled", "Deletion stopped"))))
  const done = folder.act(
    "Deleting",
    () => deletion,
    undefined,
    () => stop(),
  )
  expect([folder.now.doing, folder.canStop]).toEqual(["Deleting", true])
  folder.stop()
  await done
  expect([folder.now.doing, folder.now.problem, folder.canStop]).toEqual([null, null, false])
})

test.each<[string, (folder: FileList) => unknown, string]>([
  ["goes to the new entry", (folder) => folder.refresh(), "c"],
  ["leaves what the user has chosen since", (folder) => folder.press("a", none, false), "a"],
  ["leaves another folder as it is", (folder) => folder.go("/etc"), "a"],
])("the end of an action %s", async (_, meanwhile, at) => {
  let entries = rows.slice(0, 2)
  const list = (path: string) => Promise.resolve({ path, entries })
  const folder = new FileList({ list } as Partial<FileSystem> as FileSystem, () => {})
  await folder.go("/srv")
  const work = async () => {
    await meanwhile(folder)
    entries = rows
  }
  await folder.act("Extracting a", work, "c")
  expect(folder.now.choice.at).toBe(at)
})

test("renaming ends when another program has renamed the entry", async () => {
  let entries = rows
  const list = async (path: string) => ({ path, entries })
  const folder = new FileList({ list } as Partial<FileSystem> as FileSystem, () => {})
  await folder.go("/srv")
  folder.use.setState({ naming: rows[0]! })
  await folder.refresh()
  expect(folder.now.naming).toBe(rows[0])
  entries = rows.slice(1)
  await folder.refresh()
  expect(folder.now.naming).toBeNull()
  folder.make(true)
  await folder.refresh()
  expect(folder.now.naming).not.toBeNull()
})

test("keys wait for a folder that opens or a new name, and are discarded if that fails or is cancelled", async () => {
  const later = <Value>(value: Value) => new Promise<Value>((resolve) => setTimeout(resolve, 20, value))
  const list = (path: string) =>
    later(path).then(() => (path === "/srv/none" ? Promise.reject("No such file") : { path, entries: rows }))
  const stat = (path: string) => later(file("a", { path, isDir: path === "/srv/a" }))
  const rename = (_from: string, to: string) =>
    later(to).then(() => (to === "/srv/none" ? Promise.reject("Permission denied") : null))
  const folder = new FileList({ list, stat, rename } as Partial<FileSystem> as FileSystem, () => {})
  await folder.go("/srv")

  class Stroke extends Event {
    readonly key: string
    constructor(type: string, { key }: { key: string }) {
      super(type, { cancelable: true })
      this.key = key
    }
  }
  vi.stubGlobal("KeyboardEvent", Stroke)
  const struck: string[] = []
  const place = {
    closest: () => null,
    dispatchEvent(event: Stroke) {
      if (event.type === "keydown") struck.push(`${folder.now.path} ${event.key}`)
      if (event.type === "keydown" && event.key === "Enter") folder.go("/srv/a/b")
      event.preventDefault()
    },
  } as unknown as HTMLElement
  vi.stubGlobal("document", { activeElement: place })
  const press = (key: string) =>
    folder.hold(new Stroke("keydown", { key }) as unknown as KeyboardEvent, place)

  expect(press("x")).toBe(false)
  folder.enter(file("a"), () => {}) // a link to a folder
  for (const key of ["b", "Enter", "c"]) expect(press(key)).toBe(true)
  await vi.waitFor(() => expect(struck).toEqual(["/srv/a b", "/srv/a Enter", "/srv/a/b c"]))

  folder.go("/srv/none")
  press("x")
  await vi.waitFor(() => expect(folder.now.problem).toBe("No such file"))
  folder.go("/srv")
  press("x")
  folder.stay()
  expect(press("x")).toBe(false)
  await folder.go("/srv")
  await later(null)
  expect(struck).toHaveLength(3)

  const give = (name: string) => {
    folder.use.setState({ naming: folder.rows()[0]! })
    folder.name(name)
  }
  give("b2")
  expect(press("F5")).toBe(true)
  await vi.waitFor(() => expect(struck.slice(3)).toEqual(["/srv F5"]))
  give("none")
  press("F5")
  await vi.waitFor(() => expect(folder.now.problem).toBe("Permission denied"))

  folder.awaitFiles()
  press("x")
  folder.endWaiting(false)
  await later(null)
  expect(struck).toHaveLength(4)
})
