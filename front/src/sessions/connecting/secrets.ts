import type { SecretWanted, ErrorKind } from "../../backend"
import { changeHostPassword, keepHostPassword } from "../../vault/hosts/changeHost"
import { type Host, useHosts } from "../../vault/hosts/store"
import { changeSecret, keepSecret, missingFrom, useKeys } from "../../vault/keys/store"
import { type ConnectAs, asSaved } from "./connectAs"
import { jumpHostsOf } from "./jumpHosts"

/** A password or passphrase that the vault doesn't have, or that was rejected. */
export interface Secret {
  what: "Password" | "Passphrase"
  /** The account or key it belongs to, as in "Password for deploy@mail". */
  whose: string
  host: Host
  /** The length of the saved secret; 0 if there is none. */
  length: number
  /** Gives the secret to the back end without saving it in the vault. */
  change: (secret: string) => Promise<unknown>
  /** Saves the secret that the back end uses in the vault. */
  keep: () => Promise<unknown>
}

/** Secrets to save once their host has accepted them. */
const untried = new Map<string, { hostId: string; since: number; keep: Secret["keep"] }>()

/** Lets the next connections use the typed secret, if there is one. With `save`, it goes into the vault once the host
 *  has accepted it: otherwise a mistyped one would be tried after each unlock. */
export async function giveSecret({ what, host, change, keep }: Secret, typed: string | null, save: boolean) {
  const id = `${what} ${host.id}`
  untried.delete(id)
  if (typed !== null) await change(typed)
  if (save) untried.set(id, { hostId: host.id, since: performance.now(), keep })
}

/** Whether what the user types should be saved unless they say otherwise: it replaces a saved password that the host has
 *  rejected, or one that was to be saved. */
export const replacesSaved = ({ what, host, length }: Secret) =>
  (length > 0 && !host.passwordTyped) || untried.has(`${what} ${host.id}`)

/** Saves the secrets that were typed for a host before a successful connection began. `begun` is a `performance.now()`
 *  time. */
export async function secretAccepted(hostId: string, begun: number) {
  for (const [id, secret] of untried)
    if (secret.hostId === hostId && secret.since <= begun) {
      untried.delete(id)
      await secret.keep()
    }
}

/** Returns a host with the identity that was chosen for this connection, if any, in place of its saved sign-in
 *  method. */
function hostAs(id: string, { identities }: ConnectAs): Host | undefined {
  const host = useHosts.getState().hosts.get(id)
  const identityId = identities[id]
  return host && identityId ? { ...host, authType: "identity", identityId } : host
}

const wayTo = (target: string, chosen: ConnectAs): Host[] =>
  [...jumpHostsOf(target, useHosts.getState().hosts), target].flatMap((id) => hostAs(id, chosen) ?? [])

/** A host that can't be used because its key or identity isn't in the vault. */
export interface Gone {
  host: Host
  what: "key" | "identity"
}

export const sayGone = ({ host, what }: Gone) => `The ${what} for ${host.name} is missing.`

/** Returns the first host on the way whose key or identity isn't in the vault. Which key an identity uses is
 *  known only to the back end, which reports when that key is missing. */
export function keyGone(target: string, kind: ErrorKind, chosen = asSaved): Gone | null {
  const { unreadable, error } = useKeys.getState()
  if (unreadable.length || error) return null // one of the unreadable entries may be the missing one
  const way = wayTo(target, chosen)
  for (const host of way) {
    const what = missingFrom(host)
    if (what) return { host, what }
  }
  const host = kind === "keyMissing" && way.findLast(({ authType }) => authType === "identity")
  return host ? { host, what: "key" } : null
}

/** Returns the reason to show when the user cancels the question for a secret. If the secret was missing, no connection
 *  was attempted. */
export const sayUngiven = (why: string, kind: ErrorKind) =>
  kind === "secretMissing" ? "Connection cancelled." : why

/** Returns the secret that was missing or rejected, with the functions that change and save it. */
export function missingSecret({ hostId, secret, keyId }: SecretWanted, chosen = asSaved): Secret | null {
  const host = hostAs(hostId, chosen)
  const { keys, identities } = useKeys.getState()
  const key = keys.get(keyId ?? "")
  const identity = host?.authType === "identity" ? identities.get(host.identityId ?? "") : undefined
  if (!host || (secret === "passphrase" && !key)) return null
  if (key)
    return {
      what: "Passphrase",
      whose: `the key ${key.label}`,
      host,
      length: 0,
      change: (passphrase) => changeSecret("keys", key.entryId, passphrase),
      keep: () => keepSecret("keys", key.entryId),
    }
  if (identity)
    return {
      what: "Password",
      whose: `${identity.username}@${host.name}`,
      host,
      length: 0,
      change: (password) => changeSecret("identity", identity.entryId, password),
      keep: () => keepSecret("identity", identity.entryId),
    }
  return {
    what: "Password",
    whose: `${host.username}@${host.name}`,
    host,
    length: host.passwordLength ?? 0,
    change: (password) => changeHostPassword(host.id, password),
    keep: () => keepHostPassword(host.id),
  }
}
