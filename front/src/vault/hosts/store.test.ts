import { expect, test, vi } from "vitest"

import "../../../stand-in/backend"
import { call, on } from "../../backend"
import { readEntry, writeEntries } from "../entries"
import { deleteFolder, moveInto, saveFolder } from "./folders"
import { forgetHostKey, hostsWithKeyOf, noteHostKey, seenHostKey } from "./hostKeys"
import { keepHostKey, keepHostSignInKey, readHost, saveHostPassword, saveSystem } from "./changeHost"
import { type HostDraft, deleteHosts, draftOf, duplicateHost, saveHost, saveHosts } from "./saveHosts"
import { editHost } from "../home"
import { hostDeleted, loadHosts, useHosts } from "./store"
import { idOf, treeLines } from "./tree"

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

test("saved hosts and folders are the same when they are loaded again", async () => {
  await loadHosts("me")
  const outer = await saveFolder(null, "Customers", null)
  const inner = await saveFolder(null, "Old", outer)
  const id = await saveHost(null, { ...draft, folderId: inner })
  const { password, ...unchanged } = draft
  await saveHost(id, { ...unchanged, name: "web-1", folderId: inner })
  const other = await saveHost(null, draft)
  await deleteHosts([other])
  await deleteFolder(inner)

  const before = useHosts.getState()
  expect([...before.hosts.keys()]).toEqual([id])
  expect(before.hosts.get(id)).toMatchObject({ name: "web-1", folderId: outer, passwordLength: 6 })
  expect([...before.folders.keys()]).toEqual([outer])

  await loadHosts("me")
  expect(useHosts.getState()).toEqual(before)
  expect((await readHost(id)).notes).toBe("behind the door")
})

test("a deleted host is no longer shared with agents, and only a terminal's port forwards continue", async () => {
  await loadHosts("me")
  const saved = { id: "saved", localPort: 5432, targetHost: "localhost", targetPort: 5432 }
  const id = await saveHost(null, { ...draft, portForwards: [saved] })
  const forwards = [saved, { ...saved, id: "terminal's", localPort: 8080 }]
  await call("tunnel_start", { input: { hostEntryId: id, forwards } })
  const label = { name: "web", hostname: "web.example.com", port: 22 }
  const share = { commands: "full", files: "read", label } as const
  expect((await call("agents_set_host_share", { hostId: id, share })).hosts).toHaveProperty(id)
  const blocked = await saveHost(null, draft)
  await call("agents_set_host_blocked", { hostId: blocked, blocked: true })
  await deleteHosts([id, blocked])
  const agents = await call("agents_get_state")
  expect(agents.hosts).not.toHaveProperty(id)
  expect(agents.blockedHosts).not.toContain(blocked)
  const [tunnel] = await call("tunnel_list")
  expect(tunnel!.forwards.map(({ id }) => id)).toEqual(["terminal's"])
  await expect(editHost(id)).rejects.toBe(hostDeleted)
})

test("other windows load a changed host again only when the back end knows the change", async () => {
  await loadHosts("me")
  const id = await saveHost(null, draft)
  const loaded: Promise<string>[] = []
  const load = async () => {
    const { name, passwordLength } = (await readHost(id)).metadata
    return `${name} ${passwordLength}`
  }
  const stop = on("entries-changed", () => void loaded.push(load()))
  await saveHost(id, { ...draft, name: "shop" })
  await saveHostPassword(id, "me", "longer password")
  stop()
  expect(await Promise.all(loaded)).toEqual(["shop 6", "shop 15"])
})

const row = async (id: string) => JSON.parse((await readEntry("host", "me", id)).encryptedPayload)

test.each([
  ["a key", { authType: "publicKey", sshKeyId: "key" }, 6],
  ["an identity", { authType: "identity", identityId: "me" }, undefined],
] as const)("a host keeps its password while it signs in with %s", async (_, change, passwordLength) => {
  await loadHosts("me")
  const id = await saveHost(null, draft)
  const changed = (change: Partial<HostDraft>) => ({
    ...draftOf(useHosts.getState().hosts.get(id)!),
    ...change,
  })
  await saveHost(id, changed(change))
  expect(useHosts.getState().hosts.get(id)!.passwordLength).toBe(passwordLength)
  await saveHost(id, changed({ authType: "password" }))
  expect((await row(id)).password).toBe("secret")
  await saveHost(id, changed({ password: null }))
  expect((await row(id)).password).toBeNull()
})

test.each([
  ["kept when the host gets another name", { name: "web-2" }, "for me"],
  ["deleted when another identity is chosen", { identityId: "you" }, null],
  ["deleted when the host no longer uses an identity", { authType: "password" }, null],
] as const)("the password of an identity on one host is %s", async (_, change, password) => {
  await loadHosts("me")
  const id = await saveHost(null, { ...draft, authType: "identity", identityId: "me" })
  await saveHostPassword(id, "me", "for me")
  await saveHost(id, { ...draftOf(useHosts.getState().hosts.get(id)!), ...change })
  expect((await row(id)).password).toBe(password)
  expect((await row(id)).passwordIdentityId).toBe(password && "me")
})

test("a new address deletes the saved host key and system, and a new name doesn't", async () => {
  await loadHosts("me")
  const id = await saveHost(null, draft)
  const os = { id: "debian" }
  await keepHostKey(id, "SHA256:known")
  await saveSystem(id, os)
  await saveHost(id, { ...draft, name: "renamed", host: "WEB.example.com " })
  expect(await row(id)).toMatchObject({ serverFingerprint: "SHA256:known", os })
  await saveHost(id, { ...draft, port: 2222 })
  expect(await row(id)).toMatchObject({ serverFingerprint: null, os: null })
})

test("a host key and a system that are saved at the same time are both kept", async () => {
  await loadHosts("me")
  const id = await saveHost(null, draft)
  const os = { id: "debian" }
  await Promise.all([keepHostKey(id, "SHA256:known"), saveSystem(id, os)])
  expect(await row(id)).toMatchObject({ serverFingerprint: "SHA256:known", os })
})

test("the user's changes aren't lost if a connection saves a fact at the same time", async () => {
  await loadHosts("me")
  const id = await saveHost(null, draft)
  await Promise.all([saveHostPassword(id, null, "typed"), saveSystem(id, { id: "debian" })])
  expect(await row(id)).toMatchObject({ password: "typed", os: { id: "debian" } })

  vi.resetModules() // the modules that are loaded from now on are those of another window
  await (await import("./store")).loadHosts("me")
  const other = await import("./changeHost")
  const changed = { ...draftOf(useHosts.getState().hosts.get(id)!), name: "renamed" }
  await Promise.all([saveHost(id, changed), other.keepHostKey(id, "SHA256:known")])
  expect(await row(id)).toMatchObject({ name: "renamed", serverFingerprint: "SHA256:known" })
})

test("a duplicated host keeps its data and its folder", async () => {
  await loadHosts("me")
  const folderId = await saveFolder(null, "Customers", null)
  const id = await saveHost(null, { ...draft, folderId, tags: ["shop"] })
  const copy = await duplicateHost(id)
  await loadHosts("me")
  expect(useHosts.getState().hosts.get(copy)).toMatchObject({ name: "web (copy)", folderId, tags: ["shop"] })
  expect((await readHost(copy)).notes).toBe("behind the door")
})

test("the history of a host key is recorded until the key is forgotten", async () => {
  await loadHosts("me")
  const id = await saveHost(null, { ...draft, host: "Keys.example.com" })
  const twin = await saveHost(null, { ...draft, host: "keys.example.com" })
  const host = useHosts.getState().hosts.get(id)!
  const note = (fingerprint: string) =>
    noteHostKey({ hostId: id, fingerprint, hostKeyType: "ssh-ed25519", way: "" })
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

test("hosts with the same address behind different jump hosts have keys of their own", async () => {
  await loadHosts("me")
  const [north, south] = [
    await saveHost(null, { ...draft, host: "north" }),
    await saveHost(null, { ...draft, host: "south" }),
  ]
  const behind = (gate: string) => saveHost(null, { ...draft, host: "10.0.0.5", jumpHostIds: [gate] })
  const ids = [await behind(north), await behind(south), await behind(south)]
  const [first, second, third] = ids.map((id) => useHosts.getState().hosts.get(id)!)
  const note = (hostId: string, fingerprint: string) =>
    noteHostKey({ hostId, fingerprint, hostKeyType: "ssh-ed25519", way: "" })
  await note(ids[0]!, "SHA256:north")
  await note(ids[1]!, "SHA256:south")
  expect(await seenHostKey(first!)).toMatchObject({ fingerprint: "SHA256:north", history: [] })
  expect(await seenHostKey(third!)).toMatchObject({ fingerprint: "SHA256:south", history: [] })
  expect(hostsWithKeyOf(second!)).toEqual([second, third])

  await keepHostKey(ids[0]!, "SHA256:north")
  await forgetHostKey(second!)
  expect(await seenHostKey(third!)).toBeNull()
  expect(await seenHostKey(first!)).toMatchObject({ fingerprint: "SHA256:north" })
  expect((await row(ids[0]!)).serverFingerprint).toBe("SHA256:north")
})

test("other windows are notified once when many hosts are saved together", async () => {
  await loadHosts("me")
  const changed = vi.fn()
  const stop = on("entries-changed", changed)
  const folderId = await saveFolder(null, "Customers", null)
  await saveHosts(
    new Map(Array.from({ length: 50 }, (_, index) => [`many-${index}`, { ...draft, folderId }])),
  )
  expect(changed).toHaveBeenCalledTimes(2)
  await deleteFolder(folderId)
  expect(changed).toHaveBeenCalledTimes(3)
  stop()
  await loadHosts("me")
  expect(useHosts.getState().hosts.get("many-49")).toMatchObject({ name: "web", folderId: null })
})

test("renaming a folder keeps its other data, and new hosts in it get its workspace", async () => {
  const payload = { name: "Old", createdAt: 1, icon: "attic" }
  await writeEntries("me", [{ kind: "folder", id: "f1", personalWorkspaceId: "elsewhere", members: payload }])
  await loadHosts("me")
  await saveFolder("f1", "New", null)
  const { encryptedPayload } = await readEntry("folder", "me", "f1")
  expect(JSON.parse(encryptedPayload)).toEqual({ ...payload, name: "New" })

  const host = await saveHost(null, { ...draft, folderId: "f1" })
  expect((await readEntry("host", "me", host)).personalWorkspaceId).toBe("elsewhere")
})

test("an unreadable folder keeps its place and its hosts", async () => {
  const members = { name: "Good", createdAt: 1 }
  await writeEntries("me", [{ kind: "folder", id: "f2", personalWorkspaceId: "me", members }])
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

test("a host key and a sign-in key that are saved at the same time are both kept", async () => {
  await loadHosts("me")
  const id = await saveHost(null, { ...draft, authType: "publicKey", sshKeyId: "old" })
  await Promise.all([keepHostKey(id, "SHA256:host"), keepHostSignInKey(id, "new")])
  expect(await row(id)).toMatchObject({ serverFingerprint: "SHA256:host", sshKeyId: "new" })
  expect(useHosts.getState().hosts.get(id)!.sshKeyId).toBe("new")
})

test("hosts and folders move together, but no folder into itself", async () => {
  await loadHosts("me")
  const outer = await saveFolder(null, "Outer", null)
  const inner = await saveFolder(null, "Inner", outer)
  const ids = [await saveHost(null, draft), await saveHost(null, { ...draft, folderId: outer })]
  const { hosts, folders } = useHosts.getState()
  const moved = treeLines(hosts.values(), folders, new Set()).filter((line) =>
    [outer, ...ids].includes(idOf(line)),
  )
  await moveInto(inner, moved)

  for (const reload of [() => undefined, () => loadHosts("me")]) {
    await reload()
    const now = useHosts.getState()
    expect(ids.map((id) => now.hosts.get(id)!.folderId)).toEqual([inner, inner])
    expect(now.folders.get(outer)!.parentId).toBe(null)
  }
})

test("a host that is moved while it's edited stays in its new folder", async () => {
  await loadHosts("me")
  const id = await saveHost(null, draft)
  const edited = draftOf(useHosts.getState().hosts.get(id)!)
  const office = await saveFolder(null, "Office", null)
  await moveInto(office, [{ kind: "host", host: useHosts.getState().hosts.get(id)!, depth: 0 }])
  await saveHost(id, { ...edited, notes: "on the second floor" })
  expect((await readEntry("host", "me", id)).folderId).toBe(office)
  expect(useHosts.getState().hosts.get(id)!.folderId).toBe(office)
})

test("a host that is selected with its folder stays in it", async () => {
  await loadHosts("me")
  const [from, to] = [await saveFolder(null, "From", null), await saveFolder(null, "To", null)]
  const id = await saveHost(null, { ...draft, folderId: from })
  const { hosts, folders } = useHosts.getState()
  const both = treeLines(hosts.values(), folders, new Set()).filter((line) => [from, id].includes(idOf(line)))
  await moveInto(to, both)
  expect(useHosts.getState().folders.get(from)!.parentId).toBe(to)
  expect(useHosts.getState().hosts.get(id)!.folderId).toBe(from)
})
