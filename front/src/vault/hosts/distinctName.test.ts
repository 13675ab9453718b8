import { expect, test } from "vitest"

import { distinctName } from "./distinctName"
import type { Folder, Host } from "./store"

test("customers' hosts are told apart although their folders and addresses are alike", () => {
  const folder = (id: string, name: string, parentId: string | null = null): [string, Folder] => [
    id,
    { id, name, parentId, createdAt: 0 },
  ]
  const folders = new Map([
    ...[folder("1", "Lamps"), folder("2", "Bikes")],
    ...[folder("3", "live", "1"), folder("4", "live", "2")],
  ])
  const host = (id: string, folderId: string): [string, Host] => [
    id,
    { id, folderId, name: "db", username: "root", host: "10.0.0.5", port: 22 } as Host,
  ]
  const hosts = new Map([host("a", "3"), host("b", "4"), host("c", "1")])
  const names = [...hosts.keys()].map((id) => distinctName(id, { hosts, folders } as never))
  expect(names).toEqual(["db (Lamps/live)", "db (Bikes/live)", "db (Lamps)"])
})
