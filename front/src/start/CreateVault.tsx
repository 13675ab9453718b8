import { useState } from "react"

import { Field, Form } from "../ui/Form"
import { createVault, go, useVault } from "./store"

export function CreateVault() {
  const [name, setName] = useState("")
  const [password, setPassword] = useState("")
  const [again, setAgain] = useState("")
  const first = useVault(({ vaults }) => vaults[0])

  const create = async () => {
    if (password !== again) throw "The two passwords differ."
    await createVault(name, password)
  }

  return (
    <section>
      <h1>{first ? "New vault" : "Welcome to vostel"}</h1>
      <p className="quiet">
        Your hosts, keys and passwords are kept encrypted in a vault on this computer. Without a password,
        whoever uses your account on this computer can open it.
      </p>
      <Form
        submit="Create vault"
        onSubmit={create}
        actions={
          first && (
            <button type="button" onClick={() => go({ at: "unlock", userId: first.userId })}>
              Cancel
            </button>
          )
        }
      >
        <Field label="Name">
          <input value={name} onChange={(event) => setName(event.target.value)} placeholder="Personal" />
        </Field>
        <Field label="Password">
          <input
            type="password"
            autoFocus
            value={password}
            onChange={(event) => setPassword(event.target.value)}
            placeholder="None"
          />
        </Field>
        {password && (
          <Field label="Once more">
            <input type="password" value={again} onChange={(event) => setAgain(event.target.value)} />
          </Field>
        )}
      </Form>
    </section>
  )
}
