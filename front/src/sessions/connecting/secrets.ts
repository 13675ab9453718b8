import { type EntrySummary, type ErrorKind, type SecretWanted, call } from "../../backend"
import { saveHostPassword } from "../../vault/hosts/changeHost"
import { type Host, useHosts } from "../../vault/hosts/store"
import {
  changePassphrase,
  giveIdentityPassword,
  keepPassphrase,
  missingFrom,
  useKeys,
} from "../../vault/keys/store"
import { type ConnectAs, asSaved } from "./connectAs"
import { jumpHostsOf } from "../../vault/hosts/route"

/** A password or passphrase that the vault doesn't have, or that was rejected. */
export interface Secret {
  what: "Password" | "Passphrase" | "Code"
  /** The account, key or identity it belongs to, as in "Password for deploy@mail". The user may edit that while the
   *  question is open. */
  readonly whose: string
  host: Host
  /** The identity that was chosen for this connection, if any. */
  as: string | undefined
  /** The length of the saved secret; 0 if there is none, or if it's unknown. The user may save one while the question is
   *  open. */
  readonly length: number
  /** Which secret the host has rejected, if any. A one-time code may only have been used already. */
  rejected: "stored" | "typed" | null
  /** Whether the vault has a place for it. */
  canSave: boolean
  /** When it came into use, if a host has accepted it on the way to another one: a `performance.now()` time. */
  given?: number | undefined
  /** Gives the secret to the back end without saving it in the vault. */
  change: (secret: string) => Promise<unknown>
  /** Makes the back end use the saved secret again, if that can differ from the typed one. */
  forget?: () => Promise<unknown>
  /** Called once the host has accepted the secret that the back end uses. `save` is whether the user wants it to be in
   *  the vault. */
  accepted: (save: boolean) => Promise<unknown>
}

/** Secrets that no host has accepted yet. */
const untried = new Map<string, Secret & { since: number; save: boolean; isTyped: boolean }>()

const idOf = (what: Secret["what"], hostId: string, as: string | undefined) => `${what} ${hostId} ${as ?? ""}`

/** Lets the next connections use the typed secret, if there is one. With `save`, it goes into the vault once the host
 *  has accepted it: otherwise a mistyped one would be tried after each unlock. */
export async function giveSecret(secret: Secret, typed: string | null, save: boolean) {
  const id = idOf(secret.what, secret.host.id, secret.as)
  const isTyped = typed !== null || !!untried.get(id)?.isTyped
  untried.delete(id)
  // The code takes the password's place in the back end, from where it would be saved as one.
  if (secret.what === "Code") untried.delete(idOf("Password", secret.host.id, secret.as))
  if (typed !== null) await secret.change(typed)
  untried.set(id, { ...secret, since: performance.now(), save: save && secret.canSave, isTyped })
}

/** Called when the user cancels the question for a secret. The one that was typed before is wrong. */
export function forgetSecret({ what, host, as, forget }: Secret) {
  untried.delete(idOf(what, host.id, as))
  return forget?.()
}

/** Whether what the user types should be saved unless they say otherwise: it replaces a saved password that the host has
 *  rejected, or one that was to be saved. */
export const replacesSaved = ({ what, host, as, rejected }: Secret) =>
  rejected === "stored" || !!untried.get(idOf(what, host.id, as))?.save

/** Saves the secrets that were typed for a host before a successful connection began. `begun` is a `performance.now()`
 *  time. */
export async function secretAccepted(hostId: string, { identities }: ConnectAs, begun: number) {
  for (const [id, secret] of untried)
    if (secret.host.id === hostId && secret.as === identities[hostId] && secret.since <= begun) {
      untried.delete(id)
      await secret.accepted(secret.save)
      if (secret.what === "Code") continue // each pane needs one of its own
      for (const other of [...waiting]) if (other.id === id) other.connect()
    }
}

/** The panes that ask for a secret. */
const waiting = new Set<{ id: string; connect: () => unknown }>()

/** Calls `connect` once a host has accepted the same secret in another pane, until the returned function is called. */
export function awaitSecret({ what, host, as }: Secret, connect: () => unknown) {
  const pane = { id: idOf(what, host.id, as), connect }
  waiting.add(pane)
  return () => waiting.delete(pane)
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
export function missingSecret(wanted: SecretWanted, chosen = asSaved): Secret | null {
  const secret = findSecret(wanted, chosen)
  if (!secret || wanted.secret !== "code") return secret
  // The back end takes a one-time code in place of the password.
  const rejected = untried.has(idOf("Code", secret.host.id, secret.as)) ? "typed" : null
  const code = { what: "Code", whose: secret.host.name, length: 0, rejected, canSave: false } as const
  return { ...secret, ...code, accepted: async () => {} }
}

function findSecret({ hostId, secret, keyId }: SecretWanted, chosen: ConnectAs): Secret | null {
  const host = hostAs(hostId, chosen)
  const { keys, identities } = useKeys.getState()
  const key = keys.get(keyId ?? "")
  const as = chosen.identities[hostId]
  if (!host || (secret === "passphrase" && !key)) return null
  if (key)
    return {
      what: "Passphrase",
      whose: `the key ${key.label}`,
      ...{ host, as, length: 0, rejected: null, canSave: true },
      change: (passphrase) => changePassphrase(key.entryId, passphrase),
      accepted: async (save) => save && keepPassphrase(key.entryId),
    }
  const identity = host.authType === "identity" ? identities.get(host.identityId ?? "") : null
  return identity === undefined ? null : passwordOn(host, as, identity)
}

/** When identities got the password that a host had accepted. */
const given = new Map<string, number>()

/** The password of a host's own user, or of an identity on this host. Other hosts may have another one for the same
 *  identity, so neither may replace or receive the other. Only an identity that has none takes the one that a host
 *  accepts. */
function passwordOn(host: Host, as: string | undefined, identity: EntrySummary | null): Secret {
  const ids = { hostId: host.id, identityId: identity?.entryId ?? "" }
  const type = (password: string | null) => call("host.type_password", { ...ids, password })
  /** The length of the password that is saved with the host for this user. */
  const saved = () => {
    const { authType, identityId, passwordLength = 0 } = useHosts.getState().hosts.get(host.id) ?? {}
    const signsIn = authType === "identity" ? identityId : ""
    return signsIn === ids.identityId ? passwordLength : null
  }
  const lengthNow = () => (!as && saved()) || 0
  const isIdentitys = !!identity && !identity.hasPassword && !lengthNow()
  const hasSaved = identity ? !isIdentitys : !!lengthNow()
  return {
    what: "Password",
    get whose() {
      const { username, name } = useHosts.getState().hosts.get(host.id) ?? host
      const now = identity && (useKeys.getState().identities.get(identity.entryId) ?? identity)
      return isIdentitys
        ? `the identity ${now!.label} on ${name}`
        : `${now ? now.username : username}@${name}`
    },
    get length() {
      return lengthNow()
    },
    ...{ host, as, given: given.get(ids.identityId) },
    rejected: untried.get(idOf("Password", host.id, as))?.isTyped ? "typed" : hasSaved ? "stored" : null,
    // The host's own password may be that of another account than the one that was chosen.
    canSave: isIdentitys || !as,
    change: type,
    forget: () => type(null),
    async accepted(save) {
      const password = await call("host.typed_password", ids)
      if (password === null) return // the password that was saved with the host has been accepted
      if (isIdentitys && (await giveIdentityPassword(identity.entryId, password, save))) {
        given.set(identity.entryId, performance.now())
        await type(null)
      } else if (save && !as && saved() !== null)
        await saveHostPassword(host.id, identity?.entryId ?? null, password)
    },
  }
}
