import { expect, test, vi } from "vitest"

import "../../../stand-in/backend"
import { readEntry, sealEntry, writeEntry } from "../entries"
import { deleteFolder, saveFolder } from "./folders"
import { forgetHostKey, noteHostKey, seenHostKey } from "./hostKeys"
import {
  type HostDraft,
  changeHostPassword,
  deleteHost,
  draftOf,
  duplicateHost,
  keepHostKey,
  keepHostSignInKey,
  loadHosts,
  readHost,
  saveHost,
  saveHosts,
  saveSystem,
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

const row = async (id: string) => JSON.parse((await readEntry("host", "me", id)).encryptedPayload)

test("editing a host leaves a password that was typed for today out of the vault", async () => {
  await loadHosts("me")
  const { password: _, ...unchanged } = draft
  const id = await saveHost(null, unchanged)
  await changeHostPassword(id, "for today")
  await saveHost(id, { ...draftOf(useHosts.getState().hosts.get(id)!), name: "web-2" })
  expect(await row(id)).toMatchObject({ name: "web-2" })
  expect(JSON.stringify(await row(id))).not.toContain("for today")
  expect(useHosts.getState().hosts.get(id)).toMatchObject({ passwordLength: 9, passwordTyped: true })
})

test.each([
  ["it is removed", { password: null }],
  ["the host changes to a key", { authType: "publicKey", sshKeyId: "key" }],
  ["the host changes to an identity", { authType: "identity", identityId: "me" }],
] as const)("a stored password leaves the vault when %s", async (_, change) => {
  await loadHosts("me")
  const id = await saveHost(null, draft)
  await saveHost(id, { ...draftOf(useHosts.getState().hosts.get(id)!), ...change })
  expect((await row(id)).password).toBeNull()
  expect(useHosts.getState().hosts.get(id)!.passwordLength).toBeUndefined()
})

test("a host at another address has another key", async () => {
  await loadHosts("me")
  const id = await saveHost(null, draft)
  await keepHostKey(id, "SHA256:known")
  await saveHost(id, { ...draft, name: "renamed", host: "WEB.example.com " })
  expect((await row(id)).serverFingerprint).toBe("SHA256:known")
  await saveHost(id, { ...draft, port: 2222 })
  expect((await row(id)).serverFingerprint).toBeNull()
})

test("a host keeps all that a connection tells of it at once", async () => {
  await loadHosts("me")
  const id = await saveHost(null, draft)
  const os = { id: "debian" }
  await Promise.all([keepHostKey(id, "SHA256:known"), saveSystem(id, os)])
  expect(await row(id)).toMatchObject({ serverFingerprint: "SHA256:known", os })
})

test("a copy has all that the vault has of a host, in the same folder", async () => {
  await loadHosts("me")
  const folderId = await saveFolder(null, "Customers", null)
  const id = await saveHost(null, { ...draft, folderId, tags: ["shop"] })
  const copy = await duplicateHost(id)
  await loadHosts("me")
  expect(useHosts.getState().hosts.get(copy)).toMatchObject({ name: "web (copy)", folderId, tags: ["shop"] })
  expect((await readHost(copy)).notes).toBe("behind the door")
})

test("a host key is recorded with when it was seen, until it's forgotten", async () => {
  await loadHosts("me")
  const id = await saveHost(null, { ...draft, host: "Keys.example.com" })
  const twin = await saveHost(null, { ...draft, host: "keys.example.com" })
  const host = useHosts.getState().hosts.get(id)!
  const note = (fingerprint: string) => noteHostKey({ hostId: id, fingerprint, hostKeyType: "ssh-ed25519" })
  await Promise.all([note("SHA256:old"), note("SHA256:old"), note("SHA256:new")])
  expect(await seenHostKey(useHosts.getState().hosts.get(twin)!)).toMatchObject({
    ...{ fingerprint: "SHA256:new", seenCount: 1 },
    history: [{ fingerprint: "SHA256:old", seenCount: 2 }],
  })

  await keepHostKey(twin, "SHA256:new")
  await forgetHostKey(host)
  expect((await row(twin)).serverFingerprint).toBeNull()
  expect(await seenHostKey(host)).toBeNull()
})

test("other windows hear once of what is changed at once", async () => {
  await loadHosts("me")
  const setItem = vi.fn()
  vi.stubGlobal("localStorage", { setItem })
  const folderId = await saveFolder(null, "Customers", null)
  await saveHosts(
    new Map(Array.from({ length: 50 }, (_, index) => [`many-${index}`, { ...draft, folderId }])),
  )
  expect(setItem).toHaveBeenCalledTimes(2)
  await deleteFolder(folderId)
  expect(setItem).toHaveBeenCalledTimes(3)
  vi.unstubAllGlobals()
  await loadHosts("me")
  expect(useHosts.getState().hosts.get("many-49")).toMatchObject({ name: "web", folderId: null })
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
  expect(unreadable).toEqual([{ kind: "folder", id: "f1", reason: "Decryption failed" }])
})

test("what a first connection finds out at once is all saved", async () => {
  await loadHosts("me")
  const id = await saveHost(null, { ...draft, authType: "publicKey", sshKeyId: "old" })
  await Promise.all([keepHostKey(id, "SHA256:host"), keepHostSignInKey(id, "new")])
  expect(await row(id)).toMatchObject({ serverFingerprint: "SHA256:host", sshKeyId: "new" })
  expect(useHosts.getState().hosts.get(id)!.sshKeyId).toBe("new")
})
