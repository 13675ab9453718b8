import { expect, test } from "vitest"

import "../../../stand-in/backend"
import {
  type HostDraft,
  deleteFolder,
  deleteHost,
  loadHosts,
  readHost,
  saveFolder,
  saveHost,
  useHosts,
} from "./store"

const draft: HostDraft = {
  name: "web",
  host: "web.example.com",
  port: 22,
  username: "root",
  authType: "password",
  password: "secret",
  jumpHostIds: [],
  tags: [],
  notes: "behind the door",
  folderId: null,
}

test("what is saved is there after the next start", async () => {
  await loadHosts("me")
  const outer = await saveFolder(null, "Customers", null)
  const inner = await saveFolder(null, "Old", outer)
  const id = await saveHost(null, { ...draft, folderId: inner })
  const { password, ...unchanged } = draft
  await saveHost(id, { ...unchanged, name: "web-1", folderId: inner })
  const other = await saveHost(null, draft)
  await deleteHost(other)
  await deleteFolder(inner)

  const before = useHosts.getState()
  expect([...before.hosts.keys()]).toEqual([id])
  expect(before.hosts.get(id)).toMatchObject({ name: "web-1", folderId: outer, passwordLength: 6 })
  expect([...before.folders.keys()]).toEqual([outer])

  await loadHosts("me")
  expect(useHosts.getState()).toEqual(before)
  expect((await readHost(id)).notes).toBe("behind the door")
})
