import { useState } from "react"

import { Field, Secret } from "../ui/Form"
import { Sheet } from "./Sheet"
import { go, removeVault, useVaultOf, vaultName } from "./store"

/** Takes a vault off this computer, for whoever has its password. Of one without, the name has to be typed. */
export function RemoveVault({ userId }: { userId: string }) {
  const vault = useVaultOf(userId)
  const [typed, setTyped] = useState("")
  if (!vault) return null
  const name = vaultName(vault)

  const remove = async () => {
    if (!vault.hasPassword && typed.trim() !== name) throw `Type “${name}” to remove it.`
    await removeVault(vault, typed)
  }
  return (
    <Sheet
      title={`Remove ${name}?`}
      main={{ label: "Remove vault", act: remove }}
      others={[{ label: "Cancel", keys: "Escape", act: () => go({ at: "choose" }) }]}
    >
      <p className="quiet">
        Its hosts, keys and passwords are deleted from this computer, and are nowhere else. Only a backup can
        bring them back.
      </p>
      {vault.hasPassword ? (
        <Secret autoFocus label="Password" value={typed} change={setTyped} />
      ) : (
        <Field label="Its name">
          <input
            autoFocus
            value={typed}
            placeholder={name}
            onChange={(event) => setTyped(event.target.value)}
          />
        </Field>
      )}
    </Sheet>
  )
}
