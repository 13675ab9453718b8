import { expect, test, vi } from "vitest"

import { bridge } from "../../../stand-in/backend"
import { call } from "../../backend"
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

test("a restore brings back a deleted host that another one resembles", async () => {
  await loadHosts("me")
  for (const id of useHosts.getState().hosts.keys()) await deleteHosts([id])
  const input = { expectedUserId: "me", path: "", password: "", personalWorkspaceId: "" }
  const backup = await call("vault_backup_import", { input })
  const [folder, host] = [backup.folders[0]!, backup.entries.find(({ kind }) => kind === "host")!]
  backup.folders.push({ ...folder, id: "second", name: "Second customer" })
  backup.entries.push({ ...host, id: "twin", folderId: "second" })
  offer(backup)
  await restore("me", await open(), true)
  const [first] = useHosts.getState().hosts.values()
  await deleteHosts([first!.id])
  await restore("me", await open(), true)
  const folders = [...useHosts.getState().hosts.values()].map(({ folderId }) => folderId)
  expect(new Set(folders).size).toBe(2)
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

test("a restore tells customers' equal hosts apart after one was moved, and knows renamed hosts", async () => {
  vi.restoreAllMocks()
  await loadHosts("me")
  await deleteHosts([...useHosts.getState().hosts.keys()])
  const way = { port: 22, username: "root", tags: [], jumpHostIds: [], authType: "password" as const }
  const pause = () => new Promise((r) => setTimeout(r, 5))
  const a = await saveHost(null, { ...way, name: "web", host: "10.0.0.1" })
  await pause()
  const b = await saveHost(null, { ...way, name: "web", host: "10.0.0.1" })
  await pause()
  const c = await saveHost(null, { ...way, name: "old", host: "10.0.0.3" })
  await pause()
  const app = await saveHost(null, { ...way, name: "app", host: "10.0.0.7", jumpHostIds: [a] })
  const ids = new Map([a, b, c, app].map((id) => [id, `${id} in the backup`]))
  await offerCopy(ids)
  await saveHost(c, { ...way, name: "new", host: "10.0.0.3" })
  await duplicateHost(app)
  await deleteHosts([a, app])
  await restore("me", await open(), true)
  const { hosts } = useHosts.getState()
  expect(names().sort()).toEqual(["app", "app (copy)", "new", "web", "web"])
  expect(hosts.get(ids.get(app)!)!.jumpHostIds).toEqual([ids.get(a)])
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

test("a restore brings back a deleted host whose address one that was imported with it has", async () => {
  vi.restoreAllMocks()
  await loadHosts("me")
  await deleteHosts([...useHosts.getState().hosts.keys()])
  const way = { host: "10.0.0.1", port: 22, tags: [], jumpHostIds: [], authType: "password" as const }
  const root = { ...way, name: "as root", username: "root" }
  const deploy = { ...way, name: "deploy", username: "deploy" }
  vi.spyOn(Date, "now").mockReturnValue(1000)
  await saveHosts(new Map(Object.entries({ root, deploy })))
  const { entries } = await vaultContents("me")
  const hosts = entries.filter(({ id }) => ["root", "deploy"].includes(id))
  const backup = {
    entries: hosts.map((host) => ({ ...host, id: `${host.id} before` })),
    folders: [],
    fingerprints: [],
  }
  offer(backup)
  await saveHost("deploy", { ...deploy, name: "renamed" })
  await deleteHosts(["root"])
  await restore("me", await open(), true)
  expect(names()).toContain("as root")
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
