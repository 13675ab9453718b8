import type { ForwardSpec, Tunnel } from "../../backend"
import { plain } from "../../ui/text"
import type { Host } from "../../vault/hosts/store"
import { addressHere, targetOf } from "./lines"

/** A forward as entered in its form. Ports are null until they are numbers. */
export interface ForwardDraft {
  name: string
  targetHost: string
  targetPort: number | null
  /** Null until the user enters one. Until then, it's derived from the remote port. */
  localPort: number | null
}

export const blankForward: ForwardDraft = {
  name: "",
  targetHost: "localhost",
  targetPort: null,
  localPort: null,
}

/** The back end runs no more for one host. */
const mostForwards = 32

/** Ports below this one need administrator rights. */
const firstFreePort = 1024

/** Whether two forwards connect the same ports. Their names may differ. */
export const leadsLike = (one: ForwardSpec, other: ForwardSpec) =>
  one.localPort === other.localPort &&
  one.targetHost === other.targetHost &&
  one.targetPort === other.targetPort

/** Returns the local ports of all forwards, running or not. */
export const portsOf = (hosts: Iterable<Host>, tunnels: readonly Tunnel[]) =>
  new Set(
    [
      ...[...hosts].flatMap(({ portForwards = [] }) => portForwards),
      ...tunnels.flatMap(({ forwards }) => forwards),
    ].map(({ localPort }) => localPort),
  )

/** Returns the local port: the one that the user entered, or else a free one that resembles the remote port. */
export function portHere({ targetPort, localPort }: ForwardDraft, taken: ReadonlySet<number>): number | null {
  if (localPort || !targetPort) return localPort
  let port = targetPort < firstFreePort ? targetPort + 8000 : targetPort
  while (taken.has(port)) port++
  return port <= 65535 ? port : null
}

/** Describes the forward in a sentence. */
export function meaning(draft: ForwardDraft, taken: ReadonlySet<number>, hostName: string): string {
  const localPort = portHere(draft, taken)
  const { targetPort } = draft
  if (!localPort || !targetPort || !hostName) return ""
  const targetHost = draft.targetHost.trim() || "localhost"
  return `${addressHere({ localPort })} on this computer connects to ${targetOf({ ...draft, id: "", targetHost, targetPort, localPort }, hostName)}.`
}

/** Returns the forward that was entered. Throws if it's invalid, or if it would keep the host's other forwards from
 *  starting. */
export function specOf(
  draft: ForwardDraft,
  id: string,
  taken: ReadonlySet<number>,
  others: readonly ForwardSpec[],
): ForwardSpec {
  const { targetPort } = draft
  const localPort = portHere(draft, taken)
  const targetHost = draft.targetHost.trim().replace(/^\[(.*)\]$/, "$1") || "localhost"
  const name = plain(draft.name, 80)
  if (!targetPort || !localPort) throw "Enter both ports."
  if (!/^[\w.:-]{1,253}$/.test(targetHost))
    throw "The destination must be a host name or an IP address, without spaces."
  const same = others.find((other) => other.localPort === localPort)
  if (same)
    throw `${addressHere(same)} is already used by ${same.name ? plain(same.name) : "another port forward"}.`
  if (others.length >= mostForwards) throw `A host can forward at most ${mostForwards} ports at once.`
  return { id, ...(name && { name }), localPort, targetHost, targetPort }
}
