import { useRef, useState } from "react"

import { Secret } from "../ui/Form"
import { holdKeysUntil, ignoreSecondPress } from "../ui/heldKeys"
import { ownsKeyboard } from "../ui/keyboard"
import { Sheet } from "./Sheet"
import { go, provingVault, unlock, useVault, useVaultOf, vaultName } from "./store"

export function Unlock({ userId }: { userId: string }) {
  const vault = useVaultOf(userId)
  const [password, setPassword] = useState("")
  const field = useRef<HTMLInputElement>(null)
  if (!vault) return null

  const open = () => {
    ignoreSecondPress()
    const opened = provingVault(unlock(userId, password))
    // What is typed meanwhile is for the vault, or replaces a wrong password.
    holdKeysUntil(opened.catch(() => field.current?.select()))
    return opened
  }
  return (
    <Sheet
      key={userId}
      title={`${vaultName(vault)} is ${vault.hasPassword ? "locked" : "closed"}`}
      main={{ label: vault.hasPassword ? "Unlock" : "Open", act: open }}
      others={[{ label: "Switch vault", act: () => go({ at: "choose" }) }]}
      apart={
        vault.hasPassword
          ? { label: "Forgot password?", act: () => go({ at: "recover", userId }) }
          : undefined
      }
    >
      {vault.hasPassword && (
        <Secret ref={field} autoFocus label="Password" value={password} change={setPassword} />
      )}
    </Sheet>
  )
}

/** The vaults of this computer. */
export function ChooseVault() {
  const vaults = useVault(({ vaults }) => vaults)
  return (
    <Sheet aside title="Choose a vault" main={{ label: "New vault", act: () => go({ at: "create" }) }}>
      <div className="vaults">
        {vaults.map((vault, index) => (
          <div key={vault.userId}>
            <button
              type="button"
              autoFocus={!index}
              {...(!index && ownsKeyboard)}
              onClick={() => go({ at: "unlock", userId: vault.userId })}
            >
              {vaultName(vault)}
            </button>
            <button
              type="button"
              className="plain"
              aria-label={`Delete ${vaultName(vault)}`}
              onClick={() => go({ at: "remove", userId: vault.userId })}
            >
              Delete…
            </button>
          </div>
        ))}
      </div>
    </Sheet>
  )
}
