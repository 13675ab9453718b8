import type { Dispatch, SetStateAction } from "react"

import type { EntrySummary } from "../../backend"
import { Choice } from "../../ui/Form"
import { StoredPassword } from "../StoredPassword"
import { NewKeyFields } from "../keys/NewKeyFields"
import { type NewKey, blankKey } from "../keys/newKey"
import { labels, missingFrom, useKeys } from "../keys/store"
import { type SignIn, signInWithKey } from "./signIn"

interface SignInFieldsProps {
  value: SignIn
  change: (change: SignIn) => void
  /** The key to create together with the host, if any. */
  newKey: NewKey | null
  changeKey: Dispatch<SetStateAction<NewKey | null>>
  /** The length of the stored password. One beside a key or an identity can only be changed or removed. */
  stored: number | undefined
}

/** How to sign in: with a password, a key, or an identity that holds either. */
export function SignInFields({ value, change, newKey, changeKey, stored }: SignInFieldsProps) {
  const { keys, identities } = useKeys()
  const { authType } = value
  const named = {
    publicKey: value.sshKeyId,
    fido2Key: value.fido2KeyId,
    identity: value.identityId,
    password: null,
    none: null,
  }[authType]
  const gone = named && !newKey && missingFrom(value)

  const way = authType === "fido2Key" ? "publicKey" : authType === "none" ? "password" : authType
  const chooseWay = (chosen: keyof typeof ways) => {
    if (chosen === way) return // the web view may report a choice twice
    changeKey(chosen === "publicKey" && keys.size === 0 ? blankKey : null)
    const signIn: SignIn = chosen === "publicKey" ? signInWithKey(onlyOne(keys)) : { authType: chosen }
    if (chosen === "identity") signIn.identityId = onlyOne(identities)
    change({ password: undefined, ...signIn })
  }
  const chooseKey = (id: string) => {
    changeKey(id === "new" ? blankKey : null)
    change(signInWithKey(id === "new" ? null : id || null))
  }

  const password = (
    <StoredPassword
      stored={stored ? "Unchanged" : ""}
      value={value.password}
      change={(password) => change({ authType, password })}
    />
  )
  return (
    <>
      <Choice label="Sign in with" value={way} options={ways} choose={chooseWay} />
      {authType === "password" && password}
      {way === "publicKey" && (
        <Choice
          label="Key"
          value={newKey ? "new" : (value.fido2KeyId ?? value.sshKeyId ?? "")}
          options={[["", "Choose a key"], ...labels(keys), ["new", "Add a key…"]]}
          choose={chooseKey}
        />
      )}
      {way === "publicKey" && newKey && (
        <NewKeyFields
          ofHost
          value={newKey}
          change={(change) => changeKey((key) => key && { ...key, ...change })}
        />
      )}
      {authType === "identity" && (
        <Choice
          label="Identity"
          value={value.identityId ?? ""}
          options={[["", "Choose an identity"], ...labels(identities)]}
          choose={(id) => change({ authType, identityId: id || null, password: undefined })}
        />
      )}
      {authType === "identity" && !identities.size && (
        <p className="quiet">An identity is a user name with a password or key, for several hosts.</p>
      )}
      {authType in besides && !!stored && (
        <>
          {password}
          <p className="quiet">{besides[authType as keyof typeof besides]}</p>
        </>
      )}
      {gone && <p role="alert">Its {gone} isn’t in the vault. Choose another one.</p>}
    </>
  )
}

/** What a password is for that is saved beside another way to sign in. */
const besides = {
  publicKey: "It’s sent if the host doesn’t accept the key alone.",
  identity: "This host gets it instead of the identity’s password.",
}

const ways = { password: "Password", publicKey: "Key", identity: "Identity" }

/** Chooses the only option if there is just one. */
const onlyOne = (entries: ReadonlyMap<string, EntrySummary>) =>
  entries.size === 1 ? [...entries.keys()][0]! : null
