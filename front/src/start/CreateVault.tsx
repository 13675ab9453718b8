import { useState } from "react"

import { Field } from "../ui/Form"
import { NewPasswordFields, sure, useNewPassword } from "../ui/NewPassword"
import { Sheet } from "./Sheet"
import { createVault, go, useVault } from "./store"

export function CreateVault() {
  const [name, setName] = useState("")
  const [password, setPassword] = useNewPassword()
  const others = useVault(({ vaults }) => vaults.length > 0)

  const create = () => createVault(name.trim() || "Personal", sure(password))
  return (
    <Sheet
      title="Make a vault"
      main={{ label: "Make vault", act: create }}
      others={[others && { label: "Other vaults", act: () => go({ at: "choose" }) }]}
    >
      <p className="quiet">
        Your hosts, keys and passwords are kept encrypted in it, on this computer. Without a password, whoever
        uses your account here can open it.
      </p>
      <Field label="Name">
        <input value={name} placeholder="Personal" onChange={(event) => setName(event.target.value)} />
      </Field>
      <NewPasswordFields autoFocus value={password} change={setPassword} />
    </Sheet>
  )
}
