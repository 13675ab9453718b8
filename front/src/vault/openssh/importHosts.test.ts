import { expect, test, vi } from "vitest"

import { bridge } from "../../../stand-in/backend"
import { call } from "../../backend"
import { readEntry } from "../entries"
import { deleteHosts } from "../hosts/saveHosts"
import { loadHosts, useHosts } from "../hosts/store"
import { deleteKey, loadKeys, useKeys } from "../keys/store"
import { planOf, toggled } from "./plan"
import { importHosts } from "./importHosts"

test("a repeated import adds nothing twice, and adds a key whose passphrase was wrong before", async () => {
  await loadHosts("me")
  await loadKeys("me")
  const scan = await call("ssh_config_scan", {})
  const plan = () => planOf(scan, useHosts.getState().hosts.values(), useKeys.getState().keys.values())
  const take = (passphrase: string) =>
    importHosts(
      plan(),
      { hosts: plan().hosts.filter(({ known }) => !known), keys: plan().keys },
      { "/home/mira/.ssh/id_ed25519": passphrase },
    )

  const refusals = await take("wrong")
  expect(Object.keys(refusals)).toEqual(["/home/mira/.ssh/id_ed25519"])
  expect(useHosts.getState().hosts.size).toBe(13)
  expect(useKeys.getState().keys.size).toBe(2)

  expect(await take("secret")).toEqual({})
  expect(await take("secret")).toEqual({})
  const hosts = [...useHosts.getState().hosts.values()]
  expect(hosts).toHaveLength(13)
  expect(useKeys.getState().keys.size).toBe(3)
  const certified = [...useKeys.getState().keys.values()].filter(({ hasCertificate }) => hasCertificate)
  expect(certified.map(({ label }) => label)).toEqual(["ci_deploy"])
  const host = (name: string) => hosts.find((host) => host.name === name)!
  expect(hosts.every(({ sshKeyId }) => sshKeyId)).toBe(true)
  expect(host("wiki").jumpHostIds).toEqual([host("bastion").id])
})

test("a host and its jump hosts are selected and deselected together", async () => {
  const { hosts } = planOf(await call("ssh_config_scan", {}), [], [])
  const all = new Set<string>()
  const without = toggled(all, hosts, "bastion")
  expect([...without].sort()).toEqual(["bastion", "build", "db-backup", "grafana", "vault-2", "wiki"])
  expect([...toggled(without, hosts, "wiki")].sort()).toEqual(["build", "db-backup", "grafana", "vault-2"])
})

test("two names for one address are imported as two hosts", async () => {
  const scan = await call("ssh_config_scan", {})
  const [first] = scan.hosts
  const alias = { ...first!, name: "alias" }
  const hosts = [first!, alias].map(({ name, hostname, port, username }) => ({
    id: name,
    name,
    host: hostname,
    port,
    username,
    authType: "publicKey" as const,
    createdAt: 0,
    folderId: null,
    lastUsedAt: null,
  }))
  const plan = planOf({ ...scan, hosts: [first!, alias] }, hosts, [])
  expect(plan.hosts.map(({ known }) => known?.id)).toEqual([first!.name, "alias"])
})

test("an imported host gets all keys that ssh would try, also one that was locked at first or deleted since", async () => {
  await loadHosts("me")
  await loadKeys("me")
  for (const id of useHosts.getState().hosts.keys()) await deleteHosts([id])
  for (const id of useKeys.getState().keys.keys()) await deleteKey(id)
  const scan = await call("ssh_config_scan", {})
  const paths = ["id_rsa_old", "id_ed25519", "missing"].map((name) => `/home/mira/.ssh/${name}`)
  const web = { ...scan.hosts[0]!, keyPaths: paths }
  const plan = () =>
    planOf({ ...scan, hosts: [web] }, useHosts.getState().hosts.values(), useKeys.getState().keys.values())
  const take = (passphrase: string) =>
    importHosts(
      plan(),
      { hosts: plan().hosts.filter(({ known }) => !known), keys: plan().keys },
      { [paths[1]!]: passphrase },
    )
  const stored = async () => {
    const [id] = useHosts.getState().hosts.keys()
    const { sshKeyId, sshKeyIds } = JSON.parse((await readEntry("host", "me", id!)).encryptedPayload)
    const nameOf = (id: string) => useKeys.getState().keys.get(id)!.label
    return { first: nameOf(sshKeyId), all: sshKeyIds?.map(nameOf) }
  }

  expect(Object.keys(await take("wrong"))).toEqual([paths[1]])
  expect(await stored()).toEqual({ first: "id_rsa_old", all: undefined })
  expect(await take("secret")).toEqual({})
  expect(await stored()).toEqual({ first: "id_rsa_old", all: ["id_rsa_old", "id_ed25519"] })
  expect(plan().keys).toEqual([])

  const idOf = (name: string) =>
    [...useKeys.getState().keys.values()].find((key) => key.label === name)!.entryId
  await deleteKey(idOf("id_rsa_old"))
  expect(await take("secret")).toEqual({})
  expect(await stored()).toEqual({ first: "id_ed25519", all: ["id_ed25519", "id_rsa_old"] })
  for (const name of ["id_rsa_old", "id_ed25519"]) await deleteKey(idOf(name))
  expect(await take("secret")).toEqual({})
  expect(await stored()).toEqual({ first: "id_rsa_old", all: ["id_rsa_old", "id_ed25519"] })
})

test("hosts with the same private address behind two gateways stay apart, and renamed hosts are found again", async () => {
  const [host] = (await call("ssh_config_scan", {})).hosts
  const found = (name: string, hostname: string, jumpHosts: string[] = []) => ({
    ...host!,
    name,
    hostname,
    jumpHosts,
  })
  const stored = (id: string, host: string, jumpHostIds: string[] = []) => ({
    id,
    name: `renamed ${id}`,
    host,
    port: 22,
    username: "mira",
    authType: "none" as const,
    createdAt: 0,
    folderId: null,
    lastUsedAt: null,
    jumpHostIds,
  })
  const hosts = [
    found("gate-a", "a.example.org"),
    found("gate-b", "b.example.org"),
    found("db", "10.0.0.5", ["gate-a"]),
    found("db-of-b", "10.0.0.5", ["gate-b"]),
  ]
  const scan = { ...(await call("ssh_config_scan", {})), hosts, keys: [] }
  const { hosts: plan } = planOf(scan, [stored("1", "A.example.org"), stored("2", "10.0.0.5", ["1"])], [])
  expect(plan.map(({ known }) => known?.id)).toEqual(["1", undefined, "2", undefined])
})

test("nothing is imported into a vault that was opened while a key was read", async () => {
  await loadHosts("me")
  await loadKeys("me")
  const plan = planOf(await call("ssh_config_scan", {}), [], [])
  const answer = bridge.invoke
  const owners = new Set()
  const invoke = vi.spyOn(bridge, "invoke").mockImplementation(async (command, args: any) => {
    const owner = args?.expectedUserId ?? args?.input?.expectedUserId
    if (command === "ssh_config_seal_key") await loadHosts("other")
    if (owner) {
      owners.add(owner)
      throw "Another vault is open."
    }
    return answer(command, args)
  })
  await expect(importHosts(plan, plan, {})).rejects.toBe("Another vault is open.")
  invoke.mockRestore()
  expect([...owners]).toEqual(["me"])
})
