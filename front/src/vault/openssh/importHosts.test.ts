import { expect, test, vi } from "vitest"

import { bridge } from "../../../stand-in/backend"
import { type ScannedHost, call } from "../../backend"
import { readEntry } from "../entries"
import { saveForwards } from "../hosts/changeHost"
import { deleteHosts, draftOf, saveHost } from "../hosts/saveHosts"
import { type Host, loadHosts, useHosts } from "../hosts/store"
import { deleteKey, loadKeys, useKeys } from "../keys/store"
import { scan, usualPath } from "./openImport"
import { keysFor, planOf, toggled, untickedIn } from "./plan"
import { importHosts } from "./importHosts"

test("a repeated import adds nothing twice, and adds a key whose passphrase was wrong before", async () => {
  await loadHosts("me")
  await loadKeys("me")
  const found = await scan(usualPath)
  const plan = () => planOf(found, useHosts.getState().hosts.values(), useKeys.getState().keys.values())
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
  const inVault = hosts.map((host) =>
    host.name === "bastion" ? { ...host, known: stored(web), elsewhere: "here" } : host,
  )
  expect([...untickedIn({ hosts: inVault, keys: [] })]).toEqual(["bastion"])
  expect([...toggled(without, inVault, "wiki")].sort()).toEqual([
    "bastion",
    "build",
    "db-backup",
    "grafana",
    "vault-2",
  ])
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

test("nothing is imported into a vault that was opened while a key was read", async () => {
  await loadHosts("me")
  await loadKeys("me")
  const plan = planOf(await call("ssh_config_scan", {}), [], [])
  const answer = bridge.invoke
  const owners = new Set()
  const invoke = vi.spyOn(bridge, "invoke").mockImplementation(async (command, args: any) => {
    const owner = args?.userId ?? args?.input?.expectedUserId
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

/** Hosts as "name user@address", or "name user@address via jump host". */
const parts = (text: string) => /^(\S+) (\S+)@(\S+)(?: via (\S+))?$/.exec(text)!.slice(1) as string[]
const stored = (text: string): Host => {
  const [name, username, host, jump] = parts(text)
  const rest = { port: 22, authType: "none", createdAt: 0, folderId: null, lastUsedAt: null } as const
  return { id: text, name: name!, username: username!, host: host!, jumpHostIds: jump ? [jump] : [], ...rest }
}
const scanned = (text: string): ScannedHost => {
  const [name, username, hostname, jump] = parts(text)
  const rest = { port: 22, keyPaths: [], portForwards: [], leftOut: [] }
  return { name: name!, username: username!, hostname: hostname!, jumpHosts: jump ? [jump] : [], ...rest }
}

const web = "web me@10.0.0.3"
const gates = ["gate-a me@a", "gate-b me@b"]
/** Which host of the vault the last one of a configuration is, and where that one leads instead. */
test.each<[string, { vault: string[]; config: string[]; known?: string; elsewhere?: string }]>([
  ["an unchanged host", { vault: [web], config: [web], known: web }],
  [
    "a host with a new address",
    { vault: [web], config: ["web me@10.0.0.4"], known: web, elsewhere: "me@10.0.0.3" },
  ],
  [
    "a host that got another’s address",
    {
      vault: [web, "db me@10.0.0.4"],
      config: ["db me@10.0.0.5", "web me@10.0.0.4"],
      known: web,
      elsewhere: "me@10.0.0.3",
    },
  ],
  ["another name for a known address", { vault: [web], config: [web, "alias me@10.0.0.3"] }],
  [
    "a host that was renamed in the vault",
    { vault: ["shop me@10.0.0.3"], config: [web], known: "shop me@10.0.0.3" },
  ],
  [
    "a host behind a jump host with another user",
    {
      vault: [gates[0]!, `${web} via gate-a`],
      config: ["gate-a you@a", `${web} via gate-a`],
      known: `${web} via gate-a`,
    },
  ],
  [
    "a host behind another jump host",
    {
      vault: [...gates, `${web} via gate-a`],
      config: [...gates, `${web} via gate-b`],
      known: `${web} via gate-a`,
      elsewhere: "me@10.0.0.3 via gate-a",
    },
  ],
  [
    "a host with a known private address, behind another jump host",
    { vault: [...gates, `shop me@10.0.0.3 via gate-a`], config: [...gates, `${web} via gate-b`] },
  ],
  ["one of two hosts with its name", { vault: ["web me@10.0.0.9", web], config: [web], known: web }],
  ["none of two hosts with its name", { vault: ["web me@10.0.0.8", "web me@10.0.0.9"], config: [web] }],
])("a repeated import knows %s", async (_, { vault, config, known, elsewhere = "" }) => {
  const hosts = vault.map(stored)
  for (const host of hosts)
    host.jumpHostIds = host.jumpHostIds!.map((jump) => hosts.find(({ name }) => name === jump)!.id)
  const scan = { ...(await call("ssh_config_scan", {})), hosts: config.map(scanned), keys: [] }
  const found = planOf(scan, hosts, []).hosts.at(-1)!
  expect([found.known?.id, found.elsewhere]).toEqual([known, elsewhere])
})

test("a host takes over a changed address, new port forwards and a new key in the same file", async () => {
  await loadHosts("me")
  await loadKeys("me")
  await deleteHosts([...useHosts.getState().hosts.keys()])
  for (const id of useKeys.getState().keys.keys()) await deleteKey(id)
  const scan = await call("ssh_config_scan", {})
  const forward = (localPort: number, targetHost: string) => {
    return { id: `port-${localPort}`, localPort, targetHost, targetPort: 80 }
  }
  const [key] = scan.keys.filter(({ path }) => path.endsWith("id_rsa_old"))
  const plan = (fingerprint: string, change: Partial<ScannedHost>) => {
    const hosts = [{ ...scan.hosts[0]!, keyPaths: [key!.path], ...change }]
    const found = { ...scan, hosts, keys: [{ ...key!, fingerprint }] }
    return planOf(found, useHosts.getState().hosts.values(), useKeys.getState().keys.values())
  }
  const first = plan(key!.fingerprint!, { portForwards: [forward(8001, "wiki")] })
  await importHosts(first, first, {})
  const [id] = useHosts.getState().hosts.keys()
  await saveForwards(id!, [{ ...forward(8001, "wiki"), localPort: 9001 }, forward(8002, "own")])

  const next = plan("SHA256:new", {
    hostname: "new",
    portForwards: [forward(8001, "wiki"), forward(8003, "git")],
  })
  expect(next.keys).toHaveLength(1)
  await importHosts(next, next, {})
  const [host, ...others] = useHosts.getState().hosts.values()
  expect(others).toEqual([])
  expect(host).toMatchObject({ id, host: "new" })
  expect(host!.portForwards!.map(({ localPort }) => localPort)).toEqual([9001, 8002, 8003])
})

test("a repeated import doesn’t select what the user has deleted since, nor hosts behind it, unless that’s all", async () => {
  await loadHosts("me")
  await loadKeys("me")
  await deleteHosts([...useHosts.getState().hosts.keys()])
  for (const id of useKeys.getState().keys.keys()) await deleteKey(id)
  const forwards = [8001, 8002].map((localPort) => {
    return { id: `port-${localPort}`, localPort, targetHost: "wiki", targetPort: 80 }
  })
  const configuration = async (...added: ScannedHost[]) => {
    const found = await scan(usualPath)
    const all = found.hosts.filter(({ name }) => ["bastion", "build", "git", "legacy-erp"].includes(name))
    const hosts = all.map((host) => (host.name === "git" ? { ...host, portForwards: forwards } : host))
    const { keys } = useKeys.getState()
    return planOf(
      { ...found, hosts: [...hosts, ...added] },
      useHosts.getState().hosts.values(),
      keys.values(),
    )
  }
  const idOf = (name: string) =>
    [...useHosts.getState().hosts.values()].find((host) => host.name === name)!.id

  const first = await configuration()
  expect(untickedIn(first)).toEqual(new Set())
  const [key] = first.keys.filter(({ name }) => name === "ci_deploy")
  await importHosts(first, { hosts: first.hosts, keys: [key!] }, {})
  await deleteHosts([idOf("bastion"), idOf("legacy-erp")])
  await saveForwards(idOf("git"), [forwards[0]!])
  for (const id of useKeys.getState().keys.keys()) await deleteKey(id)
  const build = useHosts.getState().hosts.get(idOf("build"))!
  await saveHost(build.id, { ...draftOf(build), name: "ci", host: "10.1.1.1" })

  const again = await configuration(scanned("new me@new"), scanned("inside me@inside via bastion"))
  const unticked = untickedIn(again)
  expect([...unticked].sort()).toEqual([key!.path, "bastion", "build", "git", "inside", "legacy-erp"])
  expect(again.hosts.find(({ name }) => name === "build")!.known!.id).toBe(build.id)
  expect(keysFor(again, unticked).map(({ name }) => name)).not.toContain("id_rsa_old")
  expect(toggled(unticked, again.hosts, "inside")).toEqual(new Set(["build", "git", "legacy-erp", key!.path]))

  await deleteHosts([...useHosts.getState().hosts.keys()])
  expect(untickedIn(await configuration())).toEqual(new Set())
})
