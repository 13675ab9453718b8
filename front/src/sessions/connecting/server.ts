import type { NewTab } from "../../backend"
import { wayOf } from "../../vault/hosts/route"
import { endpointOf, useHosts } from "../../vault/hosts/store"

/** Returns the server that a new session of a host is on, for the tab's metadata. The user may have edited the host's
 *  address or its jump hosts since the last one. */
export function serverNow(hostId: string) {
  const { hosts } = useHosts.getState()
  const host = hosts.get(hostId)
  return host && { hostname: host.host, port: host.port, way: wayOf(hostId, hosts) || null }
}

type Place = Pick<NewTab, "hostId" | "metadata">

/** Names the server that a tab is on. Behind other jump hosts, the same address is another one. */
export const serverOf = ({ metadata: { hostname, port, way } }: Place) =>
  endpointOf({ host: hostname ?? "", port: port ?? 22 }) + (way ? ` via ${way}` : "")

export const areOnOneServer = (one: Place, two: Place) =>
  one.hostId === two.hostId && serverOf(one) === serverOf(two)
