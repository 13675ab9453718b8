import type { Overrides, SessionTab } from "../../backend"

/** What the user chose for one connection, in place of what its hosts have. */
export interface ConnectAs {
  /** The identities that sign in, by the ids of their hosts: the target and its jump hosts. */
  identities: Readonly<Record<string, string>>
  /** Without it, the user's settings decide. */
  sessionLog?: "on" | "off"
}

export const asSaved: ConnectAs = { identities: {} }

/** Returns what was chosen for a tab's connection. It stays with the tab for reconnects, and goes along to the files,
 *  editors, panes and port forwards that are opened from there. */
export const connectAsOf = ({ metadata }: Pick<SessionTab, "metadata">): ConnectAs =>
  metadata.connectAs ? (JSON.parse(metadata.connectAs) as ConnectAs) : asSaved

/** Returns what a connection to a host is told of it. */
export function overridesFor(hostId: string, { identities }: ConnectAs): Overrides {
  const { [hostId]: overrideIdentityId, ...jumpOverrideIdentityIds } = identities
  return { ...(overrideIdentityId && { overrideIdentityId }), jumpOverrideIdentityIds }
}
