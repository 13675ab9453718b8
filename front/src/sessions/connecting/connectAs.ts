import type { Overrides, SessionTab } from "../../backend"

/** The user's choices for one connection. They replace the settings of its hosts. */
export interface ConnectAs {
  /** The identities to sign in with, by host id. Covers the target and its jump hosts. */
  identities: Readonly<Record<string, string>>
  /** If missing, the user's settings decide. */
  sessionLog?: "on" | "off"
}

export const asSaved: ConnectAs = { identities: {} }

/** Returns the choices made for a tab's connection. They stay with the tab for reconnects, and are passed on to the
 *  files, editors, panes and port forwards that are opened from it. */
export const connectAsOf = ({ metadata }: Pick<SessionTab, "metadata">): ConnectAs =>
  metadata.connectAs ? (JSON.parse(metadata.connectAs) as ConnectAs) : asSaved

/** Returns the part of the choices that a command for connecting to a host takes. */
export function overridesFor(hostId: string, { identities }: ConnectAs): Overrides {
  const { [hostId]: overrideIdentityId, ...jumpOverrideIdentityIds } = identities
  return { ...(overrideIdentityId && { overrideIdentityId }), jumpOverrideIdentityIds }
}
