import type { Dispatch, SetStateAction } from "react"

import { NewKeyFields } from "../keys/NewKeyFields"
import { type NewKey, blankKey } from "../keys/newKey"
import { isSecurityKey, useKeys } from "../keys/store"
import { Field } from "../../ui/Form"
import type { HostDraft } from "./store"

export type SignIn = Pick<HostDraft, "authType" | "password" | "sshKeyId" | "identityId" | "fido2KeyId">

/** How to sign in with a key of the vault, or with one that is still to be chosen. */
export function signInWithKey(id: string | null): SignIn {
  const key = id ? useKeys.getState().keys.get(id) : undefined
  return key && isSecurityKey(key)
    ? { authType: "fido2Key", fido2KeyId: id, sshKeyId: null }
    : { authType: "publicKey", sshKeyId: id, fido2KeyId: null }
}

interface SignInFieldsProps {
  value: SignIn
  change: (change: SignIn) => void
  /** The key to be made with the host, if there is one. */
  newKey: NewKey | null
  changeKey: Dispatch<SetStateAction<NewKey | null>>
  /** The length of the password that is stored. */
  stored: number | undefined
}

/** How to sign in: with a password, a key, or an identity that holds either. */
export function SignInFields({ value, change, newKey, changeKey, stored }: SignInFieldsProps) {
  const { keys, identities } = useKeys()
  const { authType } = value

  const way = authType === "fido2Key" ? "publicKey" : authType
  const chooseWay = (chosen: SignIn["authType"]) => {
    if (chosen === way) return // the web view may tell a choice twice
    changeKey(chosen === "publicKey" && keys.size === 0 ? blankKey : null)
    change(chosen === "publicKey" ? signInWithKey(null) : { authType: chosen })
  }
  const chooseKey = (id: string) => {
    changeKey(id === "new" ? blankKey : null)
    change(signInWithKey(id === "new" ? null : id || null))
  }

  return (
    <>
      <Field label="Sign in with">
        <select value={way} onChange={(event) => chooseWay(event.target.value as SignIn["authType"])}>
          <option value="password">Password</option>
          <option value="publicKey">Key</option>
          <option value="identity">Identity</option>
        </select>
      </Field>
      {authType === "password" && (
        <Field label="Password">
          <input
            type="password"
            placeholder={stored ? "•".repeat(Math.min(stored, 24)) : ""}
            value={value.password ?? ""}
            onChange={(event) => change({ authType, password: event.target.value || undefined })}
          />
        </Field>
      )}
      {way === "publicKey" && (
        <Field label="Key">
          <select
            value={newKey ? "new" : (value.fido2KeyId ?? value.sshKeyId ?? "")}
            onChange={(event) => chooseKey(event.target.value)}
          >
            <option value="">Choose a key</option>
            {[...keys.values()].map((key) => (
              <option key={key.entryId} value={key.entryId}>
                {key.label}
              </option>
            ))}
            <option value="new">Another one</option>
          </select>
        </Field>
      )}
      {way === "publicKey" && newKey && (
        <NewKeyFields value={newKey} change={(change) => changeKey((key) => key && { ...key, ...change })} />
      )}
      {authType === "identity" && (
        <Field label="Identity">
          <select
            value={value.identityId ?? ""}
            onChange={(event) => change({ authType, identityId: event.target.value || null })}
          >
            <option value="">Choose an identity</option>
            {[...identities.values()].map((identity) => (
              <option key={identity.entryId} value={identity.entryId}>
                {identity.label}
              </option>
            ))}
          </select>
        </Field>
      )}
    </>
  )
}
