import type { ForwardSpec, Tunnel } from "../src/backend"
import type { Answers, Emit } from "./part"

const forward = (
  name: string,
  localPort: number,
  targetPort: number,
  targetHost = "localhost",
): ForwardSpec => ({
  id: `port-${localPort}`,
  name,
  localPort,
  targetHost,
  targetPort,
})

/** The port forwards that the example's hosts have saved, by the hosts' names. */
export const exampleForwards: Record<string, ForwardSpec[]> = {
  "db-1": [forward("PostgreSQL", 5433, 5432), forward("Metrics", 9187, 9187)],
  "web-1": [forward("Shop, behind nginx", 8101, 8101), forward("Mail catcher", 8025, 8025)],
  metrics: [forward("Grafana", 3000, 3000, "grafana.lab.example.org"), forward("InfluxDB", 8086, 8086)],
  "db-2": [forward("PostgreSQL", 5434, 5432)],
  nas: [forward("Web page", 5000, 5000)],
}

const errors: Record<string, string> = {
  metrics: "The host doesn’t answer.",
  "db-2": "The host’s key has changed.",
}
const states: Record<string, Tunnel["state"]> = { metrics: "reconnecting", "db-2": "lost" }

/** The example's tunnels, as if they had been running for a while. */
const exampleTunnels = (): Tunnel[] =>
  ["db-1", "web-1", "metrics", "db-2"].map((host) => ({
    hostId: host,
    hostName: host,
    state: states[host] ?? "open",
    error: errors[host] ?? null,
    forwards: exampleForwards[host]!.map((forward) => ({
      ...forward,
      sticksToSession: false,
      error: forward.localPort === taken ? inUse : null,
    })),
  }))

const taken = 8025
const inUse = `Port ${taken} is already in use on this computer. Choose another local port.`
const running = (forwards: ForwardSpec[]) =>
  forwards
    .filter(({ localPort }) => localPort !== taken)
    .map((forward) => ({ ...forward, sticksToSession: false, error: null }))

export function forwards(
  emit: Emit,
  reach: (hostId: string, connectionId: string) => Promise<void>,
): Answers {
  const isExample = new URLSearchParams(globalThis.location?.search).has("example")
  let tunnels = isExample ? exampleTunnels() : []
  const change = (hostId: string, change: (tunnel: Tunnel) => Tunnel | null) => {
    tunnels = tunnels.flatMap((tunnel) => (tunnel.hostId === hostId ? (change(tunnel) ?? []) : tunnel))
    emit("tunnels-changed", structuredClone(tunnels))
  }
  return {
    tunnel_list: () => tunnels,
    async tunnel_start({ input: { hostEntryId: hostId, connectionId, forwards } }) {
      const failed = forwards
        .filter(({ localPort }: ForwardSpec) => localPort === taken)
        .map(({ id, localPort }: ForwardSpec) => ({
          id,
          localPort,
          message: inUse,
        }))
      const old = tunnels.find((tunnel) => tunnel.hostId === hostId)
      const added = running(forwards)
      if (!old && !added.length) return { tunnels, failed, opened: false }
      if (!old) tunnels.push({ hostId, hostName: hostId, state: "connecting", error: null, forwards: [] })
      change(hostId, (tunnel) => ({
        ...tunnel,
        forwards: [...tunnel.forwards.filter(({ id }) => !added.some((other) => other.id === id)), ...added],
      }))
      if (old?.state === "open") return { tunnels, failed, opened: false }
      change(hostId, (tunnel) => ({ ...tunnel, state: "connecting", error: null }))
      try {
        await reach(hostId, connectionId)
      } catch (reason) {
        change(hostId, (tunnel) => (old ? { ...tunnel, state: "lost", error: String(reason) } : null))
        throw reason
      }
      change(hostId, (tunnel) => ({ ...tunnel, state: "open" }))
      return { tunnels, failed, opened: true }
    },
    tunnel_stop({ hostEntryId, forwardId }) {
      change(hostEntryId, (tunnel) => {
        const forwards = tunnel.forwards.filter(({ id }) => id !== forwardId)
        return forwards.length ? { ...tunnel, forwards } : null
      })
    },
    tunnel_stop_host: ({ hostEntryId }) => change(hostEntryId, () => null),
  }
}
