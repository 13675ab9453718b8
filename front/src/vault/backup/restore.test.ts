import { expect, test, vi } from "vitest"

import { bridge } from "../../../stand-in/backend"
import { call } from "../../backend"
import { writeEntries } from "../entries"
import { deleteFolder, saveFolder } from "../hosts/folders"
import { deleteHosts, duplicateHost, saveHost, saveHosts } from "../hosts/saveHosts"
import { loadHosts, useHosts } from "../hosts/store"
import { addKey, deleteKey, loadKeys, saveIdentity, useKeys } from "../keys/store"
import { vaultContents } from "./contents"
import { readBackup, restore } from "./restore"

const open = () => readBackup("me", "a file", "a password")
const names = () => [...useHosts.getState().hosts.values()].map(({ name }) => name)

/** Makes this the backup that is opened next. */
function offer(backup: object) {
  const answer = bridge.invoke
  vi.spyOn(bridge, "invoke").mockImplementation((command, args) =>
    command === "vault_backup_import" ? Promise.resolve(structuredClone(backup)) : answer(command, args),
  )
}

/** The same with a backup of these entries, which gives them new ids. */
async function offerCopy(ids: ReadonlyMap<string, string>) {
  const renew = (text: string) => [...ids].reduce((text, [id, renewed]) => text.replaceAll(id, renewed), text)
  const { entries } = await vaultContents("me")
  const copied = entries.filter(({ id }) => ids.has(id))
  const folders = copied
    .filter(({ kind }) => kind === "folder")
    .map(({ id, parentId, encryptedPayload }) => ({ id, parentId, name: JSON.parse(encryptedPayload).name }))
  const others = copied.filter(({ kind }) => kind !== "folder")
  const backup = JSON.parse(renew(JSON.stringify({ entries: others, folders, fingerprints: [] })))
  offer(backup)
}

test("a restore skips items that the vault already has, and links the others to them", async () => {
  await loadHosts("me")
  await loadKeys("me")
  const key = { label: "Old laptop", keyType: "ssh-ed25519", fingerprint: "SHA256:old" }
  const ours = await addKey({ ...key, publicKey: "", privateKey: "" })
  const first = await open()
  expect(first.known.size).toBe(1)
  await restore("me", first, true)
  expect(useKeys.getState().keys.size).toBe(1)
  const [host] = useHosts.getState().hosts.values()
  expect(host).toMatchObject({ name: "web-9", sshKeyId: ours })

  const second = await open()
  expect(second.known.size).toBe(3) // its folder, its host and their key
  await restore("me", second, true)
  expect(names()).toEqual(["web-9"])
  expect(useHosts.getState().folders.size).toBe(1)

  await restore("me", await open(), false)
  expect(names()).toEqual(["web-9", "web-9"])
  expect(useKeys.getState().keys.size).toBe(2)
})

test("a restored host keeps all its keys, also those that the vault already has", async () => {
  await loadHosts("me")
  await loadKeys("me")
  await deleteHosts([...useHosts.getState().hosts.keys()])
  const input = { expectedUserId: "me", path: "", password: "", personalWorkspaceId: "" }
  const backup = await call("vault_backup_import", { input })
  const host = backup.entries.find(({ kind }) => kind === "host")!
  const payload = JSON.parse(host.encryptedPayload)
  host.encryptedPayload = JSON.stringify({ ...payload, sshKeyIds: [payload.sshKeyId, "another"] })
  const known = new Map([[payload.sshKeyId, "ours"]])
  await restore("me", { ...backup, personalWorkspaceId: "", known }, true)
  const [restored] = useHosts.getState().hosts.values()
  expect(restored).toMatchObject({ sshKeyId: "ours", sshKeyIds: ["ours", "another"] })
})

test("hosts and identities use a deleted key or jump host again once it's restored", async () => {
  await loadHosts("me")
  await loadKeys("me")
  await deleteHosts([...useHosts.getState().hosts.keys()])
  const key = await addKey({
    label: "m1",
    keyType: "",
    fingerprint: "SHA256:m1",
    publicKey: "",
    privateKey: "",
  })
  const identity = await saveIdentity(null, { label: "mira", username: "mira", sshKeyId: key })
  const way = { port: 22, username: "root", tags: [], jumpHostIds: [] }
  const gateway = { ...way, name: "gw1", host: "gw1", authType: "publicKey", sshKeyId: key } as const
  const jump = await saveHost(null, gateway)
  const other = await saveHost(null, { ...gateway, name: "gw2", host: "gw2" })
  const host = await saveHost(null, {
    ...{ ...way, name: "db", host: "10.0.0.5", authType: "identity", identityId: identity },
    jumpHostIds: [other, jump],
  })

  const ids = new Map([key, identity, jump, other, host].map((id) => [id, `${id} in the backup`]))
  await offerCopy(ids)
  await deleteHosts([jump])
  await deleteKey(key)
  await restore("me", await open(), true)

  const { hosts } = useHosts.getState()
  expect(hosts.get(host)!.jumpHostIds).toEqual([other, ids.get(jump)])
  expect(hosts.get(other)!.sshKeyId).toBe(ids.get(key))
  const data = await call("vm_get_entry_data", { entryId: identity, includeSensitive: false })
  expect(data.sshKeyId).toBe(ids.get(key))
  expect([hosts.size, useKeys.getState().identities.size]).toEqual([3, 1])
})

test("hosts return to a deleted folder once it's restored", async () => {
  vi.restoreAllMocks()
  await loadHosts("me")
  await deleteHosts([...useHosts.getState().hosts.keys()])
  for (const id of useHosts.getState().folders.keys()) await deleteFolder(id)
  await restore("me", await open(), true)
  const [folder] = useHosts.getState().folders.keys()
  await deleteFolder(folder!)
  await loadHosts("me")
  expect([...useHosts.getState().hosts.values()][0]!.folderId).toBe(null)
  await restore("me", await open(), true)
  const [again] = useHosts.getState().folders.keys()
  expect([...useHosts.getState().hosts.values()].map(({ folderId }) => folderId)).toEqual([again])
})

test("a restore knows folders that were renamed or moved, and puts deleted hosts back into them", async () => {
  vi.restoreAllMocks()
  await loadHosts("me")
  await deleteHosts([...useHosts.getState().hosts.keys()])
  for (const id of useHosts.getState().folders.keys()) await deleteFolder(id)
  const way = { port: 22, username: "root", tags: [], jumpHostIds: [], authType: "password" as const }
  const customers = await saveFolder(null, "Customers", null)
  const shop = await saveFolder(null, "Shop", customers)
  const [web, db] = await Promise.all(
    ["web", "db"].map((name) => saveHost(null, { ...way, name, host: name, folderId: shop })),
  )
  const ids = new Map([web!, db!, customers, shop].map((id) => [id, `${id} before`]))
  await offerCopy(ids)

  await saveFolder(customers, "Clients", null)
  await saveFolder(shop, "Web shop", customers)
  await deleteHosts([db!])
  await restore("me", await open(), true)
  const { hosts, folders } = useHosts.getState()
  expect([...folders.values()].map(({ name }) => name).sort()).toEqual(["Clients", "Web shop"])
  expect([...hosts.values()].map(({ folderId }) => folderId)).toEqual([shop, shop])
})

const way = { port: 22, username: "root", tags: [], jumpHostIds: [], authType: "password" as const }
/** Two customers, whose gateways have the same name and address. Their ids say which is which. */
const customers = (a: string, b: string) => ({
  "A gate": { ...way, name: "gate", host: "10.0.0.1", folderId: a },
  "A web": { ...way, name: "web", host: "10.0.0.2", folderId: a, jumpHostIds: ["A gate"] },
  "A db": { ...way, name: "db", host: "10.0.0.3", folderId: a },
  "B gate": { ...way, name: "gate", host: "10.0.0.1", folderId: b },
})
type Customers = ReturnType<typeof customers>

/** What a restore adds after a change: [change, the change, added hosts, and those if earlier releases had imported all
 *  hosts together]. */
test.each<[string, (was: Customers) => Promise<unknown>, string[], string[]?]>([
  ["nothing", async () => {}, []],
  ["a new name", (was) => saveHost("A web", { ...was["A web"], name: "shop" }), []],
  ["a new address", (was) => saveHost("A web", { ...was["A web"], host: "10.9.9.9" }), []],
  ["another folder", (was) => saveHost("A db", { ...was["A db"], folderId: null }), []],
  ["deleted hosts", () => deleteHosts(["A gate", "A web"]), ["A gate", "A web via A gate"]],
  [
    "deleted hosts, while the other customer’s gateway was moved",
    async (was) => {
      await deleteHosts(["A gate", "A web"])
      await saveHost("B gate", { ...was["B gate"], folderId: null })
    },
    ["A gate", "A web via A gate"],
    ["A gate", "A web via A gate", "B gate"],
  ],
  [
    "a deleted host, while another got its name and address",
    async (was) => {
      await deleteHosts(["A web"])
      await saveHost("A db", { ...was["A web"], folderId: null })
    },
    ["A web via A gate"],
    ["A db"],
  ],
  [
    "a deleted host that was added again",
    async (was) => {
      await deleteHosts(["A db"])
      await saveHost(null, was["A db"])
    },
    [],
  ],
  [
    "a deleted host, whose name and address another customer’s got",
    async (was) => {
      await deleteHosts(["A web"])
      await saveHost(null, { ...was["A web"], jumpHostIds: ["A db"] })
    },
    ["A web via A gate"],
  ],
  [
    "a deleted host with a copy",
    async () => {
      await duplicateHost("A db")
      await deleteHosts(["A db"])
    },
    ["A db"],
  ],
])("a restore after %s adds only what is missing", async (_, change, added, addedToImport = added) => {
  for (const together of [false, true]) {
    vi.restoreAllMocks()
    await loadHosts("me")
    await deleteHosts([...useHosts.getState().hosts.keys()])
    for (const id of useHosts.getState().folders.keys()) await deleteFolder(id)
    const [a, b] = [await saveFolder(null, "A", null), await saveFolder(null, "B", null)]
    const was = customers(a, b)
    const ids = Object.keys(was)
    await saveHosts(new Map(Object.entries(was)))
    if (together)
      for (const id of ids) await writeEntries("me", [{ kind: "host", id, members: { createdAt: 1000 } }])
    await loadHosts("me")
    await offerCopy(new Map([...ids, a, b].map((id) => [id, `${id} before`])))

    await change(was)
    const before = useHosts.getState().hosts
    await restore("me", await open(), true)
    const { hosts, folders } = useHosts.getState()
    const nameOf = (id: string) => `${folders.get(hosts.get(id)!.folderId!)?.name} ${hosts.get(id)!.name}`
    const found = [...hosts.values()]
      .filter(({ id }) => !before.has(id))
      .map(({ id, jumpHostIds = [] }) => [nameOf(id), ...jumpHostIds.map(nameOf)].join(" via "))
    expect(found.sort()).toEqual(together ? addedToImport : added)
  }
})

test("copies that a restore adds are new entries, and those that earlier releases added are known", async () => {
  vi.restoreAllMocks()
  await loadHosts("me")
  await deleteHosts([...useHosts.getState().hosts.keys()])
  await restore("me", await open(), false)
  await restore("me", await open(), false)
  const copies = [...useHosts.getState().hosts.values()]
  expect(new Set(copies.map(({ createdAt }) => createdAt)).size).toBe(2)

  for (const { id } of copies) await writeEntries("me", [{ kind: "host", id, members: { createdAt: 1000 } }])
  await loadHosts("me")
  await offerCopy(new Map(copies.map(({ id }) => [id, `${id} before`])))
  await restore("me", await open(), true)
  expect(useHosts.getState().hosts.size).toBe(2)
})
