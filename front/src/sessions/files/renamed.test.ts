import { expect, test } from "vitest"

import "../../../stand-in/backend"
import { until } from "../../ui/stores"
import { followWorkspace, openTab, tabNow, useWorkspace } from "../../workspace/workspace"
import { editorOf, localEditorOf } from "../editor/editorOf"
import { followTitles } from "../editor/titles"
import type { FileSystem } from "./fileSystems"
import { followedByEditors, inTurn } from "./renamed"

test("editors follow their files when these or the folders around them are renamed", async () => {
  const stops = [followWorkspace(), followTitles()]
  const metadata = { server: "web.example.org:22" }
  const pane = await openTab({ title: "web", tabType: "sftp", status: "connected", hostId: "web", metadata })
  await until(useWorkspace, ({ tabs }) => pane in tabs)
  const list = tabNow(pane)!
  const elsewhere = { ...list, metadata: { ...list.metadata, server: "db.example.org:22" } }
  const editors = [
    editorOf(list, "files", "/srv/shop/a.conf"),
    editorOf(list, "files", "/srv/shopping"),
    editorOf(elsewhere, "files", "/srv/shop/a.conf"),
    localEditorOf("/srv/shop/a.conf"),
  ]
  const ids = await Promise.all(editors.map(openTab))
  await until(useWorkspace, ({ tabs }) => ids.every((id) => id in tabs))
  const edited = () =>
    ids.map((id) => {
      const { title, metadata } = tabNow(id)!
      return `${title}: ${metadata.remotePath ?? metadata.localCurrentDirectory}`
    })
  const files = { rename: async () => null } as Partial<FileSystem> as FileSystem
  const here = followedByEditors(files, pane, "local")
  const there = followedByEditors(files, pane, "remote")

  await there.rename("/srv/shop", "/srv/store")
  await there.rename("/srv/store/a.conf", "/srv/b.conf")
  await here.rename("/srv/shop/a.conf", "/srv/shop/mine")
  await expect
    .poll(edited)
    .toEqual([
      "b.conf: /srv/b.conf",
      "shopping: /srv/shopping",
      "a.conf: /srv/shop/a.conf",
      "mine: /srv/shop/mine",
    ])

  // Saves and renames of the same file wait for each other.
  const order: string[] = []
  const save = (name: string) =>
    inTurn([ids[0]!], async () => {
      order.push(`${name} begins at ${tabNow(ids[0]!)!.metadata.remotePath}`)
      await new Promise((resolve) => setTimeout(resolve, 50))
      order.push(`${name} ends`)
    })
  await Promise.all([save("one"), there.rename("/srv/b.conf", "/srv/c.conf"), save("two")])
  expect(order).toEqual(["one begins at /srv/b.conf", "one ends", "two begins at /srv/c.conf", "two ends"])
  const saving = save("three")
  await there.rename("/srv/other", "/srv/another")
  expect(order.at(-1)).toBe("three begins at /srv/c.conf")
  await saving
  stops.forEach((stop) => stop())
})
