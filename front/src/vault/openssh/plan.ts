import type {
  CompanionCertificate,
  ConfigScan,
  EntrySummary,
  ForwardSpec,
  HostInfo,
  ScannedHost,
  ScannedKey,
} from "../../backend"
import { nameOf } from "../../ui/paths"
import { wayOf } from "../hosts/route"
import { addressOf } from "../hosts/search"
import { userOn } from "../hosts/signIn"
import { type Host, endpointOf } from "../hosts/store"
import { group } from "../hosts/tree"
import { keysOf, missingFrom } from "../keys/store"
import { type EarlierImports, forwardOf } from "./earlierImports"

/** A configuration with the certificates that `ssh` would use with its keys, and what was imported from it before. */
export interface Scan extends ConfigScan {
  keys: (ScannedKey & { certificate?: CompanionCertificate | null })[]
  imported?: EarlierImports
}

/** A host of the configuration. */
export interface FoundHost extends ScannedHost {
  /** The same host in the vault. */
  known: Host | undefined
  /** Where that host leads, if it isn't the same place. An import replaces it. */
  elsewhere: string
  /** The port forwards that the vault doesn't have. */
  newForwards: ForwardSpec[]
  /** Whether the user has deleted what an import would add: the host, or these port forwards. */
  isDeleted: boolean
  /** The paths of the keys that it may sign in with, in the order in which `ssh` tries them. */
  keys: string[]
  /** Whether some of these keys aren't set for the host in the vault, or not anymore. */
  needsKeys: boolean
}

/** A key that hosts of the configuration sign in with. */
export interface FoundKey extends ScannedKey {
  name: string
  known: EntrySummary | undefined
  /** Whether the user has deleted it, and only hosts of the vault would get it again. */
  isDeleted: boolean
  /** The certificate beside it, unless it has expired or the vault has one that lasts as long. */
  certificate: string | undefined
}

/** What can be imported from a configuration into the current vault. */
export interface Plan {
  path: string
  hosts: FoundHost[]
  /** Only the keys that a host still needs, and those with a new certificate. */
  keys: FoundKey[]
}

type Place = Pick<HostInfo, "id" | "host" | "port" | "username" | "jumpHostIds">

const placeOf = <Host extends Place>(host: Host, hosts: ReadonlyMap<string, Host>) =>
  JSON.stringify([userOn(host), endpointOf(host), wayOf(host.id, hosts)])

/** Finds a configuration's hosts in the vault: those that an earlier import has created, whatever has changed since, and
 *  the others by their names, as users know them, also after an address has changed. Where a host leads decides only if
 *  several have its name, or none because it was renamed in the vault. */
function findKnown(scan: Scan, vault: ReadonlyMap<string, Host>): ReadonlyMap<string, Host> {
  const scanned = new Map(
    scan.hosts.map(({ name, hostname, jumpHosts, username, port }) => [
      name,
      { id: name, host: hostname, port, username, jumpHostIds: jumpHosts },
    ]),
  )
  const known = new Map<string, Host>()
  for (const name of scanned.keys()) {
    const same = vault.get(scan.imported?.get(name) ?? "")
    if (same) known.set(name, same)
  }
  const created = new Set(known.values())
  const others = [...vault.values()].filter((host) => !created.has(host))
  const named = group(others, ({ name }) => name)
  const at = group(others, (host) => placeOf(host, vault))
  for (const [name, host] of scanned) {
    if (known.has(name)) continue
    const namesakes = named.get(name) ?? []
    const there = at.get(placeOf(host, scanned)) ?? []
    const renamed = there.find((other) => !scanned.has(other.name) && ![...known.values()].includes(other))
    const same =
      namesakes.length === 1 ? namesakes[0] : (there.find((other) => other.name === name) ?? renamed)
    if (same) known.set(name, same)
  }
  return known
}

export function planOf(scan: Scan, hosts: Iterable<Host>, keys: Iterable<EntrySummary>): Plan {
  const vault = new Map([...hosts].map((host) => [host.id, host]))
  const known = findKnown(scan, vault)
  const elsewhere = (found: ScannedHost, host: Host) => {
    const { jumpHostIds = [] } = host
    const isSame =
      endpointOf(host) === endpointOf({ ...found, host: found.hostname }) &&
      (host.authType === "identity" || host.username === found.username) &&
      String(jumpHostIds) === String(found.jumpHosts.map((name) => known.get(name)?.id ?? name))
    const way = jumpHostIds.map((id) => vault.get(id)?.name ?? "deleted host").join(", ")
    return isSame ? "" : `${addressOf(host)}${way && ` via ${way}`}`
  }
  const files = new Map(
    scan.keys.filter(({ exists, refusal }) => exists && !refusal).map((key) => [key.path, key]),
  )
  const entries = [...keys]
  const storedAs = (path: string) => {
    const { fingerprint } = files.get(path)!
    return fingerprint ? entries.find((key) => key.fingerprint === fingerprint) : undefined
  }
  const { imported = new Map() } = scan
  // Who has deleted all of them begins anew.
  const beginsAnew = scan.hosts.every(({ name }) => imported.has(name) && !known.has(name))
  const found = scan.hosts.map((host): FoundHost => {
    const same = known.get(host.name)
    const keys = host.keyPaths.filter((path) => files.has(path))
    // The file of a key that the host has may contain a new one by now.
    const own =
      same?.authType === "publicKey" ? entries.filter(({ entryId }) => keysOf(same).includes(entryId)) : []
    const lacksOne =
      keys.some((path) => own.some((key) => key === storedAs(path) || key.label === nameOf(path))) &&
      keys.some((path) => files.get(path)!.fingerprint && !storedAs(path))
    // One whose local port was changed in the vault still has its id.
    const missing = host.portForwards.filter(
      ({ id, localPort }) =>
        !same?.portForwards?.some((forward) => forward.id === id || forward.localPort === localPort),
    )
    const added = missing.filter((forward) => !same || !imported.has(forwardOf(host.name, forward)))
    const leads = same ? elsewhere(host, same) : ""
    const isDeleted = same
      ? !leads && !added.length && missing.length > 0
      : !beginsAnew && imported.has(host.name)
    return {
      ...host,
      known: same,
      elsewhere: leads,
      newForwards: isDeleted ? missing : added,
      isDeleted,
      keys,
      needsKeys: !same || missingFrom(same) === "key" || lacksOne,
    }
  })
  return {
    path: scan.path,
    hosts: found,
    keys: [...files.values()].flatMap(({ certificate, ...key }) => {
      const { path } = key
      const known = storedAs(path)
      const lasts = known?.hasCertificate ? (known.certValidBefore ?? Infinity) : Date.now() / 1000
      const isLater = !!certificate && certificate.metadata.validBefore > lasts
      const users = found.filter(({ keys, needsKeys }) => needsKeys && keys.includes(path))
      if (!users.length && !(known && isLater)) return []
      return {
        ...key,
        name: nameOf(path),
        known,
        isDeleted: !known && imported.has(key.fingerprint ?? path) && users.every(({ known }) => known),
        certificate: isLater ? certificate.content.trim() : undefined,
        hosts: users.map(({ name }) => name),
      }
    }),
  }
}

/** Selects or deselects hosts by their names, or a key by its path. Selecting a host also selects its jump hosts, and
 *  deselecting a jump host deselects the hosts behind it, unless the vault has the jump host. */
export function toggled(
  unticked: ReadonlySet<string>,
  hosts: FoundHost[],
  ...names: string[]
): ReadonlySet<string> {
  const ticks = names.some((name) => unticked.has(name))
  const touched = new Set(names)
  const inVault = new Set(hosts.filter(({ known }) => known).map(({ name }) => name))
  const follows = ticks
    ? ({ name }: FoundHost) =>
        !inVault.has(name) && hosts.some((other) => touched.has(other.name) && other.jumpHosts.includes(name))
    : ({ jumpHosts }: FoundHost) => jumpHosts.some((jump) => touched.has(jump) && !inVault.has(jump))
  for (let before = 0; before < touched.size;) {
    before = touched.size
    for (const host of hosts) if (follows(host)) touched.add(host.name)
  }
  return ticks
    ? new Set([...unticked].filter((name) => !touched.has(name)))
    : new Set([...unticked, ...touched])
}

/** The names of hosts and the paths of keys that aren't selected at first: hosts that lead elsewhere in the vault, and
 *  what the user has deleted, with the hosts behind it. */
export function untickedIn({ hosts, keys }: Pick<Plan, "hosts" | "keys">): ReadonlySet<string> {
  const names = hosts.flatMap(({ name, elsewhere, isDeleted }) => (elsewhere || isDeleted ? name : []))
  const paths = keys.flatMap(({ path, isDeleted }) => (isDeleted ? path : []))
  return toggled(new Set(), hosts, ...names, ...paths)
}

/** The keys that selected hosts need, or hosts of the vault. */
export function keysFor({ hosts, keys }: Plan, unticked: ReadonlySet<string>): FoundKey[] {
  const users = new Set(hosts.flatMap(({ name, known }) => (known || !unticked.has(name) ? name : [])))
  return keys.filter(({ hosts, certificate }) => !!certificate || hosts.some((name) => users.has(name)))
}
