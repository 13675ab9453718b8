import { useEffect, useState } from "react"

import { call } from "../backend"
import { Field, Secret } from "../ui/Form"
import { nameOf, plainName } from "../ui/paths"
import { firstOf } from "../ui/text"
import { Sheet } from "./Sheet"
import { go, removeVault, useVaultOf, vaultName } from "./store"

/** Deletes a vault from this computer. The user confirms with its password, or with its name if it
 *  has no password or they forgot it. */
export function RemoveVault({ userId }: { userId: string }) {
  const vault = useVaultOf(userId)
  const [typed, setTyped] = useState("")
  const [forgotten, setForgotten] = useState(false)
  const [unsaved, setUnsaved] = useState<string[]>([])
  useEffect(() => void call("sftp.list_unsaved_copies", { userId }).then(setUnsaved, () => {}), [userId])
  if (!vault) return null
  const name = vaultName(vault)
  const byPassword = vault.hasPassword && !forgotten

  const remove = async () => {
    if (byPassword) return removeVault(userId, typed)
    if (typed.trim() !== name) throw `Type “${name}” to confirm.`
    await removeVault(userId)
  }
  const forget = () => {
    setTyped("")
    setForgotten(true)
  }
  return (
    <Sheet
      title={`Delete ${name}?`}
      main={{ label: "Delete vault", act: remove }}
      others={[{ label: "Cancel", keys: "Escape", act: () => go({ at: "choose" }) }]}
      apart={byPassword ? { label: "Forgot password?", act: forget } : undefined}
    >
      <p className="quiet">
        This deletes its hosts, keys and passwords from this computer. You can get them back only from a
        backup. Its session logs will be deleted too, except in a folder that you have chosen.
      </p>
      {unsaved.length > 0 && (
        <p>
          Edited copies of its hosts’ files will be deleted too. These weren’t uploaded:{" "}
          {firstOf(unsaved.map((path) => plainName(nameOf(path))))}
        </p>
      )}
      {byPassword ? (
        <Secret autoFocus label="Password" value={typed} change={setTyped} />
      ) : (
        <Field label="Vault name">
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
