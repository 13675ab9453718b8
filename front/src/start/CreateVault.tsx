import { useState } from "react"

import { Field } from "../ui/Form"
import { NewPasswordFields, confirmedPassword, useNewPassword } from "../ui/NewPassword"
import { Sheet } from "./Sheet"
import { chooseBackup, useFirstBackup } from "./backup"
import { createVault, go, useVault, vaultName } from "./store"

export function CreateVault() {
  const [name, setName] = useState("")
  const [password, setPassword] = useNewPassword()
  const vaults = useVault(({ vaults }) => vaults)
  const usual = unusedName(vaults.map(vaultName))

  const backup = useFirstBackup(({ path }) => path)
  const restore = (path: string | null) => useFirstBackup.setState({ path })
  const chooseOther = () => {
    restore(null)
    go({ at: "choose" })
  }

  const create = () => createVault(name.trim() || usual, confirmedPassword(password))
  return (
    <Sheet
      title="Create a vault"
      main={{ label: "Create vault", act: create }}
      others={[vaults.length > 0 && { label: "Other vaults", act: chooseOther }]}
      apart={
        backup
          ? { label: "Don’t restore", act: () => restore(null) }
          : { label: "Restore backup…", act: async () => restore(await chooseBackup()) }
      }
    >
      <p className="quiet">
        A vault keeps your hosts, keys and passwords encrypted on this computer. Without a password, anyone
        using your account here can open it.
      </p>
      {backup && (
        <p>
          You can restore the backup once the vault is created. You’ll enter the backup password then: this
          vault can have another one.
        </p>
      )}
      <Field label="Name">
        <input value={name} placeholder={usual} onChange={(event) => setName(event.target.value)} />
      </Field>
      <NewPasswordFields autoFocus value={password} change={setPassword} />
    </Sheet>
  )
}

/** "Personal", "Personal 2" */
function unusedName(taken: string[]): string {
  let name = "Personal"
  for (let number = 2; taken.includes(name); ++number) name = `Personal ${number}`
  return name
}
