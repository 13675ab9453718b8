import type { ForwardSpec, ForwardRecord, Tunnel } from "../../backend"
import type { StateName } from "../../ui/State"
import { plain, reasonOf } from "../../ui/text"
import { distinctName } from "../../vault/hosts/distinctName"
import type { Host } from "../../vault/hosts/store"
import { jumpHostsOf } from "../../vault/hosts/route"
import { forwardKey, type useForwards } from "./store"

/** A host with forwards, and the state of its connection for them. */
export interface HostLine {
  kind: "host"
  key: string
  hostId: string
  name: string
  state: StateName
  word: string
  /** The error, or else the host's jump hosts. */
  note: string
  /** The forwards that "Start" starts. */
  forwards: readonly ForwardSpec[]
  runs: boolean
}

export interface ForwardLine {
  kind: "forward"
  key: string
  hostId: string
  hostName: string
  spec: ForwardSpec
  /** Whether it's saved with the host, so that it can be started again. */
  kept: boolean
  runs: boolean
  /** Whether it's stopped while other forwards of its host are running. */
  stopped: boolean
  /** Whether it ends with a terminal. */
  sticks: boolean
  /** Why it doesn't work. */
  error: string | null | undefined
}

export type Line = HostLine | ForwardLine

const states = {
  connecting: { state: "running", word: "connecting" },
  open: { state: "open", word: "open" },
  reconnecting: { state: "running", word: "reconnecting" },
  lost: { state: "lost", word: "disconnected" },
} as const satisfies Record<Tunnel["state"], { state: StateName; word: string }>

type Running = Pick<ReturnType<typeof useForwards.getState>, "tunnels" | "refusals">

/** A host with its saved and running forwards. */
interface Group {
  hostId: string
  name: string
  /** Saved with the host. */
  kept: readonly ForwardSpec[]
  tunnel: Tunnel | undefined
  way: string
}

/** Returns the lines for each host that has saved or running forwards, followed by those forwards. */
export function linesOf(hosts: ReadonlyMap<string, Host>, { tunnels, refusals }: Running): Line[] {
  const running = new Map(tunnels.map((tunnel) => [tunnel.hostId, tunnel]))
  const concerned = [...hosts.values()].filter(
    ({ id, portForwards }) => portForwards?.length || running.has(id),
  )
  const groups = concerned.map((host): Group => ({
    hostId: host.id,
    name: distinctName(host.id)!,
    kept: host.portForwards ?? [],
    tunnel: running.get(host.id),
    way: wayTo(host, hosts),
  }))
  for (const tunnel of tunnels)
    if (!hosts.has(tunnel.hostId))
      groups.push({ hostId: tunnel.hostId, name: tunnel.hostName, kept: [], tunnel, way: "" })
  return groups.flatMap((group) => linesIn(group, refusals))
}

function wayTo({ id }: Host, hosts: ReadonlyMap<string, Host>) {
  const names = jumpHostsOf(id, hosts).map((id) => plain(distinctName(id) ?? "deleted host"))
  return names.length ? `via ${names.join(", ")}` : ""
}

function linesIn({ hostId, name, kept, tunnel, way }: Group, refusals: Running["refusals"]): Line[] {
  const refusal = refusals[hostId]
  const stopped = refusal
    ? ({ state: "failed", word: "failed" } as const)
    : ({ state: "stopped", word: "stopped" } as const)
  const running = new Map(tunnel?.forwards.map((forward) => [forward.id, forward]))
  const others = [...running.values()].filter(({ id }) => !kept.some((forward) => forward.id === id))
  const line = (spec: ForwardSpec | ForwardRecord, isKept: boolean): ForwardLine => ({
    kind: "forward",
    key: forwardKey(hostId, spec),
    hostId,
    hostName: name,
    spec,
    kept: isKept,
    runs: running.has(spec.id),
    stopped: !!tunnel && !running.has(spec.id),
    sticks: running.get(spec.id)?.sticksToSession ?? false,
    error: running.get(spec.id)?.error ?? refusals[forwardKey(hostId, spec)],
  })
  return [
    {
      kind: "host",
      key: hostId,
      hostId,
      name,
      ...(tunnel ? states[tunnel.state] : stopped),
      note: reasonOf((tunnel ? tunnel.error : refusal) ?? "") || way,
      forwards: kept,
      runs: !!tunnel,
    },
    ...kept.map((spec) => line(spec, true)),
    ...others.map((spec) => line(spec, false)),
  ]
}

/** "port 5432 on db-1", or an address that the host reaches. */
export function targetOf({ targetHost, targetPort }: ForwardSpec, hostName: string): string {
  if (["localhost", "127.0.0.1", "::1"].includes(targetHost))
    return `port ${targetPort} on ${plain(hostName)}`
  return plain(targetHost.includes(":") ? `[${targetHost}]:${targetPort}` : `${targetHost}:${targetPort}`)
}

export const addressHere = ({ localPort }: Pick<ForwardSpec, "localPort">) => `localhost:${localPort}`
