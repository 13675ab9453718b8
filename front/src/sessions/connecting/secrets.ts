import type { SecretWanted, ErrorKind } from "../../backend"
import { type Host, changeHostPassword, keepHostPassword, useHosts } from "../../vault/hosts/store"
import { changeSecret, keepSecret, missingFrom, useKeys } from "../../vault/keys/store"
import { type ConnectAs, asSaved } from "./connectAs"
import { jumpHostsOf } from "./jumpHosts"

/** What a host or a key wants to have, and hasn't got from the vault. */
export interface Secret {
  what: "Password" | "Passphrase"
  /** Whose it is, as in "Password for deploy@mail". */
  whose: string
  host: Host
  /** What the vault has: nothing, or something that was refused. */
  length: number
  /** Tells the back end what it is. The vault doesn't get it. */
  change: (secret: string) => Promise<unknown>
  /** Puts what the back end uses into the vault. */
  keep: () => Promise<unknown>
}

/** Secrets to be kept once their host has accepted them. */
const untried = new Map<string, { hostId: string; since: number; keep: Secret["keep"] }>()

/** Has the next connections use what was typed, if anything was. If it's to be saved, the vault gets it when the host has
 *  let the user in with it: a mistyped one would be tried after each unlock. */
export async function giveSecret({ what, host, change, keep }: Secret, typed: string | null, save: boolean) {
  const id = `${what} ${host.id}`
  untried.delete(id)
  if (typed !== null) await change(typed)
  if (save) untried.set(id, { hostId: host.id, since: performance.now(), keep })
}

/** Hears that a host has let the user in, by a connection that began at this time on the clock of the page. */
export async function secretAccepted(hostId: string, begun: number) {
  for (const [id, secret] of untried)
    if (secret.hostId === hostId && secret.since <= begun) {
      untried.delete(id)
      await secret.keep()
    }
}

/** A host with the identity that was chosen for it in place of its own way to sign in. */
function hostAs(id: string, { identities }: ConnectAs): Host | undefined {
  const host = useHosts.getState().hosts.get(id)
  const identityId = identities[id]
  return host && identityId ? { ...host, authType: "identity", identityId } : host
}

const wayTo = (target: string, chosen: ConnectAs): Host[] =>
  [...jumpHostsOf(target, useHosts.getState().hosts), target].flatMap((id) => hostAs(id, chosen) ?? [])

/** A host that can't let anybody in, and what it lacks. */
export interface Gone {
  host: Host
  what: "key" | "identity"
}

export const sayGone = ({ host, what }: Gone) => `The ${what} for ${host.name} is missing.`

/** The first host on the way whose key or identity the vault no longer has. Which key an identity holds is known to the
 *  back end alone, and told when it's missing. */
export function keyGone(target: string, kind: ErrorKind, chosen = asSaved): Gone | null {
  const { unreadable, error } = useKeys.getState()
  if (unreadable.length || error) return null // it may be one of those
  const way = wayTo(target, chosen)
  for (const host of way) {
    const what = missingFrom(host)
    if (what) return { host, what }
  }
  const host = kind === "keyMissing" && way.findLast(({ authType }) => authType === "identity")
  return host ? { host, what: "key" } : null
}

/** Why there is no connection, for who didn't want to give a secret. Without one nothing was tried. */
export const sayUngiven = (why: string, kind: ErrorKind) =>
  kind === "secretMissing" ? "Connection cancelled." : why

/** What would have helped where nobody was let in. */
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
