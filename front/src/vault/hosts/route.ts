import type { HostInfo } from "../../backend"
import { endpointOf } from "./store"

type Reached = Pick<HostInfo, "host" | "port" | "jumpHostIds">

/** Returns the ids of the jump hosts on the way to a host, in order. The first of them may have jump hosts of its
 *  own. */
export function jumpHostsOf(target: string, hosts: ReadonlyMap<string, Reached>): string[] {
  const way: string[] = []
  const seen = new Set<string>()
  for (let id: string | undefined = target; id && !seen.has(id);) {
    seen.add(id)
    const through: readonly string[] = hosts.get(id)?.jumpHostIds ?? []
    way.unshift(...through)
    id = through[0]
  }
  return way
}

/** Names the addresses of the jump hosts on the way to a host. Behind others, the same private address is another
 *  server. */
export const wayOf = (host: string, hosts: ReadonlyMap<string, Reached>) =>
  jumpHostsOf(host, hosts)
    .map((id) => hosts.get(id))
    .map((jumpHost) => (jumpHost ? endpointOf(jumpHost) : "?"))
    .join(", ")
