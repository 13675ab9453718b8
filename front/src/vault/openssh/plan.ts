import type { ConfigScan, EntrySummary, ScannedHost, ScannedKey } from "../../backend"
import { nameOf } from "../../ui/paths"
import type { Host } from "../hosts/store"

/** A host of the configuration. */
export interface FoundHost extends ScannedHost {
  /** The one of the vault with the same address, port, user and way. */
  known: Host | undefined
  /** The path of the key that it signs in with. */
  key: string | undefined
}

/** A key that hosts of the configuration sign in with. */
export interface FoundKey extends ScannedKey {
  name: string
  known: EntrySummary | undefined
}

/** What of a configuration can be taken over into the vault as it is now. */
export interface Plan {
  hosts: FoundHost[]
  /** Only those that a host still needs. */
  keys: FoundKey[]
}

/** The addresses on the way to a host. The same private address behind another gateway is another host. */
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

/** The hosts of the vault by where they are. Of several in one place, the one with the same name is meant. */
function placesOf(hosts: readonly Host[]) {
  const byId = new Map(hosts.map((host) => [host.id, host]))
  const jumpsOf = ({ jumpHostIds = [] }: Host) => jumpHostIds.flatMap((id) => byId.get(id) ?? [])
  const addressOf = ({ host, port }: Host) => address(host, port)
  return new Map(
    hosts.flatMap((host) => {
      const place = [addressOf(host), host.username, wayTo(host, jumpsOf, addressOf)]
      return [
        [JSON.stringify(place), host],
        [JSON.stringify([...place, host.name]), host],
      ]
    }),
  )
}

/** It was taken over, but its key wasn't. */
export const lacksKey = ({ authType, sshKeyId }: Host) => authType === "publicKey" && !sshKeyId

export function planOf(scan: ConfigScan, hosts: Iterable<Host>, keys: Iterable<EntrySummary>): Plan {
  const places = placesOf([...hosts])
  const byName = new Map(scan.hosts.map((host) => [host.name, host]))
  const jumpsOf = ({ jumpHosts }: ScannedHost) => jumpHosts.flatMap((name) => byName.get(name) ?? [])
  const addressOf = ({ hostname, port }: ScannedHost) => address(hostname, port)
  const knownAs = (host: ScannedHost) => {
    const place = [addressOf(host), host.username, wayTo(host, jumpsOf, addressOf)]
    return places.get(JSON.stringify([...place, host.name])) ?? places.get(JSON.stringify(place))
  }
  const files = new Set(scan.keys.flatMap(({ path, exists }) => (exists ? path : [])))
  const found = scan.hosts.map((host) => ({
    ...host,
    known: knownAs(host),
    key: host.keyPaths.find((path) => files.has(path)),
  }))
  const stored = new Map([...keys].map((key) => [key.fingerprint, key]))
  return {
    hosts: found,
    keys: scan.keys.flatMap((key) => {
      const users = found.filter((host) => host.key === key.path && (!host.known || lacksKey(host.known)))
      if (!users.length) return []
      const name = nameOf(key.path)
      const known = key.fingerprint ? stored.get(key.fingerprint) : undefined
      return { ...key, name, known, hosts: users.map(({ name }) => name) }
    }),
  }
}

/** Ticks a host or not. Those on the way to it come along, and nobody comes without them. */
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
