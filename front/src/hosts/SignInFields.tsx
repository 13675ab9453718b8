import { useState } from "react"

import { AddKey } from "../keys/AddKey"
import { isSecurityKey, useKeys } from "../keys/store"
import { Field } from "../ui/Form"
import type { HostDraft } from "./store"

export type SignIn = Pick<HostDraft, "authType" | "password" | "sshKeyId" | "identityId" | "fido2KeyId">

interface SignInFieldsProps {
  value: SignIn
  change: (change: SignIn) => void
  /** The length of the password that is stored. */
  stored: number | undefined
}

/** How to sign in: with a password, a key, or an identity that holds either. */
export function SignInFields({ value, change, stored }: SignInFieldsProps) {
  const { keys, identities } = useKeys()
  const [adding, setAdding] = useState(false)
  const { authType } = value
  const withKey = authType === "publicKey" || authType === "fido2Key"
  const keyId = authType === "fido2Key" ? value.fido2KeyId : value.sshKeyId

  const chooseKey = (id: string) => {
    const key = keys.get(id)
    if (key && isSecurityKey(key)) change({ authType: "fido2Key", fido2KeyId: id, sshKeyId: null })
    else change({ authType: "publicKey", sshKeyId: id || null, fido2KeyId: null })
  }

  return (
    <>
      <Field label="Sign in with">
        <select
          value={withKey ? "publicKey" : authType}
          onChange={(event) => change({ authType: event.target.value as SignIn["authType"] })}
        >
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
      {withKey && (
        <Field label="Key">
          <select
            value={adding ? "add" : (keyId ?? "")}
            onChange={(event) => {
              setAdding(event.target.value === "add")
              chooseKey(event.target.value === "add" ? "" : event.target.value)
            }}
          >
            <option value="">Choose a key</option>
            {[...keys.values()].map((key) => (
              <option key={key.entryId} value={key.entryId}>
                {key.label}
              </option>
            ))}
            <option value="add">Add a key …</option>
          </select>
        </Field>
      )}
      {withKey && adding && (
        <AddKey
          added={(id) => {
            setAdding(false)
            chooseKey(id)
          }}
        />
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
