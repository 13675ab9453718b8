import type { ConfigScan, EntrySummary, ScannedHost, ScannedKey } from "../../backend"
import { nameOf } from "../../ui/paths"
import { userOn } from "../hosts/signIn"
import type { Host } from "../hosts/store"
import { keysOf, missingFrom } from "../keys/store"

/** A host of the configuration. */
export interface FoundHost extends ScannedHost {
  /** The host in the vault with the same address, port, user and jump hosts. */
  known: Host | undefined
  /** The paths of the keys that it may sign in with, in the order in which `ssh` tries them. */
  keys: string[]
  /** Whether some of these keys aren't set for the host in the vault, or not anymore. */
  needsKeys: boolean
}

/** A key that hosts of the configuration sign in with. */
export interface FoundKey extends ScannedKey {
  name: string
  known: EntrySummary | undefined
}

/** What can be imported from a configuration into the current vault. */
export interface Plan {
  hosts: FoundHost[]
  /** Only the keys that a host still needs. */
  keys: FoundKey[]
}

/** The addresses of a host's jump hosts. They tell apart hosts that have the same private address behind different
 *  gateways. */
function wayTo<H>(
  host: H,
  jumpsOf: (host: H) => H[],
  addressOf: (host: H) => string,
  before: H[] = [],
): string[] {
  if (before.includes(host)) return []
  const way = (jump: H) => [...wayTo(jump, jumpsOf, addressOf, [...before, host]), addressOf(jump)]
  return jumpsOf(host).flatMap(way)
}

const address = (host: string, port: number) => `${host.toLowerCase()}:${port}`

/** The vault's hosts by address, user and jump hosts. If several are equal, the name decides. */
function placesOf(hosts: readonly Host[]) {
  const byId = new Map(hosts.map((host) => [host.id, host]))
  const jumpsOf = ({ jumpHostIds = [] }: Host) => jumpHostIds.flatMap((id) => byId.get(id) ?? [])
  const addressOf = ({ host, port }: Host) => address(host, port)
  return new Map(
    hosts.flatMap((host) => {
      const place = [addressOf(host), userOn(host), wayTo(host, jumpsOf, addressOf)]
      return [
        [JSON.stringify(place), host],
        [JSON.stringify([...place, host.name]), host],
      ]
    }),
  )
}

export function planOf(scan: ConfigScan, hosts: Iterable<Host>, keys: Iterable<EntrySummary>): Plan {
  const places = placesOf([...hosts])
  const byName = new Map(scan.hosts.map((host) => [host.name, host]))
  const jumpsOf = ({ jumpHosts }: ScannedHost) => jumpHosts.flatMap((name) => byName.get(name) ?? [])
  const addressOf = ({ hostname, port }: ScannedHost) => address(hostname, port)
  const knownAs = (host: ScannedHost) => {
    const place = [addressOf(host), host.username, wayTo(host, jumpsOf, addressOf)]
    return places.get(JSON.stringify([...place, host.name])) ?? places.get(JSON.stringify(place))
  }
  const files = new Map(
    scan.keys.filter(({ exists, refusal }) => exists && !refusal).map((key) => [key.path, key]),
  )
  const stored = new Map([...keys].map((key) => [key.fingerprint, key]))
  const storedAs = (path: string) => {
    const { fingerprint } = files.get(path)!
    return fingerprint ? stored.get(fingerprint) : undefined
  }
  const found = scan.hosts.map((host): FoundHost => {
    const known = knownAs(host)
    const keys = host.keyPaths.filter((path) => files.has(path))
    const lacksOne =
      known?.authType === "publicKey" &&
      keys.some((path) => keysOf(known).includes(storedAs(path)?.entryId ?? "")) &&
      keys.some((path) => files.get(path)!.fingerprint && !storedAs(path))
    return { ...host, known, keys, needsKeys: !known || missingFrom(known) === "key" || lacksOne }
  })
  return {
    hosts: found,
    keys: [...files.values()].flatMap((key) => {
      const users = found.filter(({ keys, needsKeys }) => needsKeys && keys.includes(key.path))
      if (!users.length) return []
      return {
        ...key,
        name: nameOf(key.path),
        known: storedAs(key.path),
        hosts: users.map(({ name }) => name),
      }
    }),
  }
}

/** Selects or deselects a host. Selecting it also selects its jump hosts, and deselecting a jump host deselects the
 *  hosts behind it. */
export function toggled(
  unticked: ReadonlySet<string>,
  hosts: FoundHost[],
  name: string,
): ReadonlySet<string> {
  const ticks = unticked.has(name)
  const touched = new Set([name])
  const follows = ticks
    ? ({ name }: FoundHost) =>
        hosts.some((other) => touched.has(other.name) && other.jumpHosts.includes(name))
    : ({ jumpHosts }: FoundHost) => jumpHosts.some((jump) => touched.has(jump))
  for (let before = 0; before < touched.size;) {
    before = touched.size
    for (const host of hosts) if (follows(host)) touched.add(host.name)
  }
  return ticks
    ? new Set([...unticked].filter((name) => !touched.has(name)))
    : new Set([...unticked, ...touched])
}
