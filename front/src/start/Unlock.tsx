import { useState } from "react"

import { Field, Form } from "../ui/Form"
import { go, unlock, useVault } from "./store"

export const vaultName = (vault: { displayName: string | null }) => vault.displayName ?? "Vault"

export function Unlock({ userId }: { userId: string }) {
  const vaults = useVault(({ vaults }) => vaults)
  const vault = vaults.find((vault) => vault.userId === userId)
  const [password, setPassword] = useState("")

  return (
    <section>
      <h1>{vaults.length > 1 ? "Open a vault" : vault && vaultName(vault)}</h1>
      {vaults.length > 1 && (
        <div className="vault-choice">
          {vaults.map((each) => (
            <button
              key={each.userId}
              aria-pressed={each.userId === userId}
              onClick={() => go({ at: "unlock", userId: each.userId })}
            >
              {vaultName(each)}
            </button>
          ))}
        </div>
      )}
      <Form
        key={userId}
        submit={vault?.hasPassword ? "Unlock" : "Open"}
        onSubmit={() => unlock(userId, password)}
        actions={
          <>
            {vault?.hasPassword && (
              <button type="button" className="plain" onClick={() => go({ at: "recover", userId })}>
                Lost the password?
              </button>
            )}
            <button type="button" className="plain" onClick={() => go({ at: "create" })}>
              New vault
            </button>
          </>
        }
      >
        {vault?.hasPassword && (
          <Field label="Password">
            <input
              type="password"
              autoFocus
              value={password}
              onChange={(event) => setPassword(event.target.value)}
            />
          </Field>
        )}
      </Form>
    </section>
  )
}
