import { expect, test } from "vitest"

import "../../../stand-in/backend"
import { readEntry, sealEntry, writeEntry } from "../entries"
import { deleteFolder, saveFolder } from "./folders"
import { type HostDraft, deleteHost, loadHosts, readHost, saveHost, useHosts } from "./store"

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

test("what a folder is beside its name stays, and hosts in it share its workspace", async () => {
  const payload = { name: "Old", createdAt: 1, icon: "attic" }
  await writeEntry("folder", "me", await sealEntry("me", "f1", payload, "elsewhere"))
  await loadHosts("me")
  await saveFolder("f1", "New", null)
  const { encryptedPayload } = await readEntry("folder", "me", "f1")
  expect(JSON.parse(encryptedPayload)).toEqual({ ...payload, name: "New" })

  const host = await saveHost(null, { ...draft, folderId: "f1" })
  expect((await readEntry("host", "me", host)).personalWorkspaceId).toBe("elsewhere")
})

test("a folder that can't be opened hides nothing but its name", async () => {
  await writeEntry("folder", "me", await sealEntry("me", "f2", { name: "Good", createdAt: 1 }, "me"))
  const host = await saveHost(null, { ...draft, folderId: "f1" })
  const { invoke } = window.__VOSTEL__
  window.__VOSTEL__.invoke = (command, args) => {
    const refused =
      command === "folder_decrypt_batch" ||
      (args && "encryptedEntry" in args && JSON.stringify(args).includes('"f1"'))
    return refused ? Promise.reject("Decryption failed") : invoke(command, args)
  }
  await loadHosts("me")
  window.__VOSTEL__.invoke = invoke

  const { folders, hosts, unreadable } = useHosts.getState()
  expect(folders.get("f1")?.name).toBe("Unreadable folder")
  expect(folders.get("f2")?.name).toBe("Good")
  expect(hosts.get(host)?.folderId).toBe("f1")
  expect(unreadable).toEqual(["Decryption failed"])
})
