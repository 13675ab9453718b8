import { expect, test } from "vitest"

import type { EntrySummary } from "../../backend"
import { useKeys } from "../keys/store"
import type { Folder, Host } from "./store"
import { addressOf, foundLines, linesAt, marked } from "./search"
import { inOrder, nameOf, treeLines } from "./tree"

const host = (name: string, address: string, username = "root", folderId: string | null = null): Host => ({
  id: name,
  name,
  host: address,
  port: 22,
  username,
  authType: "password",
  createdAt: 0,
  folderId,
  lastUsedAt: null,
})
const folders = new Map(
  ["DB clusters", "Production"].map((id): [string, Folder] => [
    id,
    { id, name: id, parentId: null, createdAt: 0 },
  ]),
)
const hosts = [
  host("reports", "reports.db.example.org"),
  host("bench-1", "10.0.0.9", "dbtest"),
  host("influxdb", "metrics.example.org"),
  host("db-2", "10.0.0.2", "root", "Production"),
  host("db-1", "10.0.0.1"),
  host("db", "10.0.0.3"),
  host("node-1", "10.0.0.4", "root", "DB clusters"),
  host("web", "10.0.0.5", "root", "Production"),
]
const lines = treeLines(inOrder(hosts).values(), folders, new Set())

test.each([
  ["db", ["db", "db-1", "db-2", "DB clusters", "influxdb", "reports", "bench-1"]],
  ["production web", ["web"]],
  ["prod", ["Production"]],
  ["dbtest@10", ["bench-1"]],
  ["nowhere", []],
])("the search %j finds the best match first", (query, names) =>
  expect(foundLines(lines, folders, query).map(nameOf)).toEqual(names),
)

test.each([
  ["ssh -p 22 dbtest@10.0.0.9", ["bench-1"]],
  ["10.0.0.9", ["bench-1"]],
  ["root@10.0.0.9", []],
  ["10.0.0.9:2222", []],
])("the address %s finds its hosts", (address, names) =>
  expect(linesAt(lines, address).map(nameOf)).toEqual(names),
)

test("a host with an identity is shown and found with the identity's user", () => {
  useKeys.setState({ identities: new Map([["me", { entryId: "me", username: "alice" } as EntrySummary]]) })
  const shop: Host = { ...host("shop", "10.0.0.6", "deploy"), authType: "identity", identityId: "me" }
  const lines = treeLines([shop], new Map(), new Set())
  expect(addressOf(shop)).toBe("alice@10.0.0.6")
  for (const [user, count] of [["alice", 1] as const, ["deploy", 0] as const]) {
    expect(foundLines(lines, new Map(), user)).toHaveLength(count)
    expect(linesAt(lines, `${user}@10.0.0.6`)).toHaveLength(count)
  }
})

test("all words count, and those that only the folder has count less", () => {
  const folders = new Map([["c", { id: "c", name: "Customer 125", parentId: null, createdAt: 0 }]])
  const hosts = [
    host("build-prod-359", "10.0.1.1", "root", "c"),
    host("build-prod-1124", "10.0.1.2"),
    host("prod", "10.0.1.12"),
  ]
  const found = foundLines(treeLines(hosts, folders, new Set()), folders, "prod 12")
  expect(found.map(nameOf)).toEqual(["build-prod-1124", "prod", "build-prod-359"])
})

test("the words of a search are marked where they match", () => {
  expect(marked("MariaDB (test)", "db (")).toEqual(["Maria", "DB", " ", "(", "test)"])
  expect(marked("mail İstanbul", "istanbul")).toEqual(["mail ", "İstanbul", ""])
})

test("a host is found by the names of all folders around it, before hosts with these words in their addresses", () => {
  const folders = new Map(
    ["Bolt 2", "Bolt 3", "Production"].map((id): [string, Folder] => [
      id,
      { id, name: id, parentId: id === "Production" ? "Bolt 2" : null, createdAt: 0 },
    ]),
  )
  const wanted = host("mail", "10.0.0.1", "root", "Production")
  const lines = treeLines([host("mail", "10.2.0.1", "root", "Bolt 3"), wanted], folders, new Set())
  expect(foundLines(lines, folders, "mail bolt 2")[0]).toMatchObject({ host: wanted })
})
