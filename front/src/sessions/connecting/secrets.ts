import type { JumpProgress } from "../../backend"
import { type Host, changeHostPassword, useHosts } from "../../vault/hosts/store"
import { changePassphrase, changeIdentityPassword, missingFrom, useKeys } from "../../vault/keys/store"

/** What a host or a key wants to have, and hasn't got from the vault. */
export interface Secret {
  what: "Password" | "Passphrase"
  /** Whose it is, as in "Password for deploy@mail". */
  whose: string
  host: Host
  /** What the vault has: nothing, or something that was refused. */
  length: number
  /** Tells the back end what it is, and the vault too if it shall be kept. */
  change: (secret: string, keep: boolean) => Promise<unknown>
}

// What the back end says when it lacks one of them, or when it was refused.
const aboutPassphrase = /passphrase/i
const aboutPassword =
  /password required|requires password|interactive authentication failed|offered:.*(password|keyboard-interactive)/i

const wayTo = (target: string): Host[] => {
  const { hosts } = useHosts.getState()
  return [...(hosts.get(target)?.jumpHostIds ?? []), target].flatMap((id) => hosts.get(id) ?? [])
}

/** The first host on the way whose key or identity the vault no longer has. */
export function keyGone(target: string): { host: Host; what: "key" | "identity" } | null {
  if (useKeys.getState().unreadable.length) return null // it may be one of those
  for (const host of wayTo(target)) {
    const what = missingFrom(host)
    if (what) return { host, what }
  }
  return null
}

/** Whose sign-in has failed. Before any host was reached, it's the first one that lacks its password. */
function refusedBy(target: string, steps: readonly JumpProgress[]): Host | undefined {
  const { hosts } = useHosts.getState()
  const last = steps.at(-1)
  if (last) return last.stage === "signedIn" ? undefined : hosts.get(last.hostId)
  return (
    wayTo(target).find((host) => host.authType === "password" && !host.passwordLength) ?? hosts.get(target)
  )
}

/** What would have helped where a connection was refused, if it's something that one can type. */
export function missingSecret(reason: string, target: string, steps: readonly JumpProgress[]): Secret | null {
  const host = refusedBy(target, steps)
  if (!host) return null

  const { keys, identities } = useKeys.getState()
  const key = host.authType === "publicKey" && host.sshKeyId ? keys.get(host.sshKeyId) : undefined
  if (key && aboutPassphrase.test(reason))
    return {
      what: "Passphrase",
      whose: `the key ${key.label}`,
      host,
      length: 0,
      change: (passphrase, keep) => changePassphrase(key.entryId, passphrase, keep),
    }
  if (!aboutPassword.test(reason)) return null
  const identity =
    host.authType === "identity" && host.identityId ? identities.get(host.identityId) : undefined
  if (identity)
    return {
      what: "Password",
      whose: `${identity.username}@${host.name}`,
      host,
      length: 0,
      change: (password, keep) => changeIdentityPassword(identity.entryId, password, keep),
    }
  if (host.authType !== "password") return null
  return {
    what: "Password",
    whose: `${host.username}@${host.name}`,
    host,
    length: host.passwordLength ?? 0,
    change: (password, keep) => changeHostPassword(host.id, password, keep),
  }
}
