import { useState } from "react"

import { Field } from "../ui/Form"
import { Sheet } from "./Sheet"
import { createVault, go, useVault } from "./store"

export function CreateVault() {
  const [name, setName] = useState("")
  const [password, setPassword] = useState("")
  const [again, setAgain] = useState("")
  const others = useVault(({ vaults }) => vaults.length > 0)

  const create = async () => {
    if (password !== again) throw "The two passwords differ."
    await createVault(name.trim() || "Personal", password)
  }
  return (
    <Sheet
      title="Make a vault"
      main={{ label: "Make vault", act: create }}
      others={[others && { label: "Cancel", act: () => go({ at: "choose" }) }]}
    >
      <p className="quiet">
        Your hosts, keys and passwords are kept encrypted in it, on this computer. Without a password, whoever
        uses your account here can open it.
      </p>
      <Field label="Name">
        <input value={name} placeholder="Personal" onChange={(event) => setName(event.target.value)} />
      </Field>
      <Field label="Password">
        <input
          type="password"
          autoFocus
          value={password}
          onChange={(event) => setPassword(event.target.value)}
        />
      </Field>
      <Field label="Once more">
        <input type="password" value={again} onChange={(event) => setAgain(event.target.value)} />
      </Field>
    </Sheet>
  )
}
