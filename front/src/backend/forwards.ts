// Port forwards.

import type { Overrides } from "./records"

/** A port on this computer that leads to an address which a host can reach. A host keeps its own. */
export interface ForwardSpec {
  /** Unique within its host. */
  id: string
  name?: string
  localPort: number
  targetHost: string
  targetPort: number
}

export interface RunningForward extends ForwardSpec {
  /** Whether it ends with a terminal. */
  sticksToSession: boolean
  /** Why the host refused the last connection through it. */
  error: string | null
}

/** One whose port couldn't be had. */
export interface FailedForward {
  id: string
  message: string
  localPort: number
}

/** The forwards of a host that run, over one connection of their own. */
export interface Tunnel {
  hostId: string
  hostName: string
  state: "connecting" | "open" | "reconnecting" | "lost"
  error: string | null
  forwards: RunningForward[]
}

export interface Forwards {
  tunnel_list(): Tunnel[]
  /** Adds forwards to those that run, and sees that the host is connected. A port that can't be had fails alone. */
  tunnel_start(args: {
    input: Overrides & {
      hostEntryId: string
      connectionId: string
      forwards: ForwardSpec[]
      /** Of a terminal that they are to end with. */
      sessionId?: string
    }
  }): {
    tunnels: Tunnel[]
    failed: FailedForward[]
    /** Whether the host was connected to for this. */
    opened: boolean
  }
  tunnel_stop(args: { hostEntryId: string; forwardId: string }): null
  tunnel_stop_host(args: { hostEntryId: string }): null
}

export interface ForwardEvents {
  /** All there are. */
  "tunnels-changed": Tunnel[]
}
