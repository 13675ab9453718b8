import { expect, test } from "vitest"

import type { Folder, Host } from "./store"
import { type Line, distanceTo, folderNamed, inOrder, treeLines } from "./tree"

const host = (name: string, folderId: string | null = null, more: Partial<Host> = {}): Host => ({
  id: name,
  name,
  host: `${name}.example.com`,
  port: 22,
  username: "root",
  authType: "password",
  createdAt: 0,
  folderId,
  lastUsedAt: null,
  ...more,
})
const folders = (...all: [string, string | null][]) =>
  new Map(all.map(([id, parentId]): [string, Folder] => [id, { id, name: id, parentId, createdAt: 0 }]))
const shown = (lines: Line[]) =>
  lines.map(
    (line) =>
      " ".repeat(line.depth) +
      (line.kind === "folder" ? `${line.folder.name}/${line.count}` : line.host.name),
  )

test("the tree lists folders first, sorts numbers by value and hides what is in closed folders", () => {
  const hosts = [
    host("web-10"),
    host("web-2"),
    host("db", "prod"),
    host("old", "archive"),
    host("lost", "gone"),
  ]
  const all = folders(["prod", null], ["archive", "prod"])
  expect(shown(treeLines(inOrder(hosts).values(), all, new Set()))).toEqual([
    "prod/2",
    " archive/1",
    "  old",
    " db",
    "lost",
    "web-2",
    "web-10",
  ])
  expect(shown(treeLines(inOrder(hosts).values(), all, new Set(["prod"])))[1]).toBe("lost")
})

test("folders that contain each other still show their hosts", () => {
  const lines = treeLines([host("web", "a")], folders(["a", "b"], ["b", "a"]), new Set())
  expect(shown(lines)).toEqual(["a/1", " web", "b/0"])
})

test.each([
  ["production", ["production", "acme", "gates", "top", "bolt"]],
  [null, ["top", "acme", "bolt", "gates", "production"]],
])("from the folder %s, its own hosts are nearest, then those of its customer", (from, order) => {
  const all = folders(["acme", null], ["bolt", null], ["production", "acme"], ["gates", "acme"])
  const gates = ["acme", "bolt", "gates", "production", "top"].map((folder) => {
    return { kind: "host" as const, host: host(folder, folder === "top" ? null : folder), depth: 0 }
  })
  const sorted = gates.sort((a, b) => distanceTo(a, from, all) - distanceTo(b, from, all))
  expect(sorted.map((line) => line.host.name)).toEqual(order)
})

test("a folder's name stands for the nearest one, but not for one in a folder beside it", () => {
  const all = new Map(
    [
      { id: "a", name: "Ann", parentId: null },
      { id: "b", name: "Bob", parentId: null },
      { id: "a-prod", name: "Prod", parentId: "a" },
      { id: "a-test", name: "Test", parentId: "a" },
      { id: "old", name: "Old", parentId: null },
    ].map((folder): [string, Folder] => [folder.id, { ...folder, createdAt: 0 }]),
  )
  const found = (name: string, around: string | null) => folderNamed(name, around, all)?.id
  expect(found("prod", "a")).toBe("a-prod")
  expect(found("Prod", "a-prod")).toBe("a-prod")
  expect(found("Prod", "a-test")).toBe("a-prod")
  expect(found("Old", "a-test")).toBe("old")
  expect(found("Prod", "b")).toBe(undefined)
  expect(found("Prod", null)).toBe(undefined)
})
