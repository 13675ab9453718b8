import { isSecurityKey, useKeys } from "../keys/store"
import type { HostDraft } from "./saveHosts"

export type SignIn = Pick<HostDraft, "authType" | "password" | "sshKeyId" | "identityId" | "fido2KeyId">

/** Returns the user that a host signs in as: that of its identity, if it uses one. Empty if that is unknown. */
export const userOn = ({
  username,
  authType,
  identityId,
}: Partial<SignIn> & Pick<HostDraft, "username">): string =>
  authType === "identity" ? (useKeys.getState().identities.get(identityId ?? "")?.username ?? "") : username

/** How to sign in with a key of the vault, or with one that is still to be chosen. */
export function signInWithKey(id: string | null): SignIn {
  const key = id ? useKeys.getState().keys.get(id) : undefined
  return key && isSecurityKey(key)
    ? { authType: "fido2Key", fido2KeyId: id, sshKeyId: null }
    : { authType: "publicKey", sshKeyId: id, fido2KeyId: null }
}
