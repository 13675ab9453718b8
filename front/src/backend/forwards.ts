// Port forwards.

import type { Overrides } from "./records"

/** A port on this computer that leads to an address which a host can reach. It is saved with the host. */
export interface ForwardSpec {
  /** Unique within its host. */
  id: string
  name?: string
  localPort: number
  targetHost: string
  targetPort: number
}

export interface RunningForward extends ForwardSpec {
  /** Whether it stops when a terminal closes. */
  sticksToSession: boolean
  /** Why the host refused the last connection through it. */
  error: string | null
}

/** A forward whose local port couldn't be opened. */
export interface FailedForward {
  id: string
  message: string
  localPort: number
}

/** The running forwards of a host. They share a connection that nothing else uses. */
export interface Tunnel {
  hostId: string
  hostName: string
  state: "connecting" | "open" | "reconnecting" | "lost"
  error: string | null
  forwards: RunningForward[]
}

export interface Forwards {
  tunnel_list(): Tunnel[]
  /** Starts forwards beside those that already run, and connects to the host if necessary. If one port can't be opened,
   *  the others still are. */
  tunnel_start(args: {
    input: Overrides & {
      hostEntryId: string
      connectionId: string
      forwards: ForwardSpec[]
      /** The terminal that they stop with. */
      sessionId?: string
    }
  }): {
    tunnels: Tunnel[]
    failed: FailedForward[]
    /** Whether this call opened the connection. */
    opened: boolean
  }
  tunnel_stop(args: { hostEntryId: string; forwardId: string }): null
  tunnel_stop_host(args: { hostEntryId: string }): null
}

export interface ForwardEvents {
  /** All tunnels, not only those that changed. */
  "tunnels-changed": Tunnel[]
}
