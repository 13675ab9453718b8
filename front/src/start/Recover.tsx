import { useState } from "react"

import { Field } from "../ui/Form"
import { NewPasswordFields, requiredPassword, useNewPassword } from "../ui/NewPassword"
import { Sheet } from "./Sheet"
import { go, recover } from "./store"

export function Recover({ userId }: { userId: string }) {
  const [written, setWritten] = useState("")
  const [password, setPassword] = useNewPassword()
  const open = () => recover(userId, written, requiredPassword(password))
  return (
    <Sheet
      title="Unlock with recovery key"
      main={{ label: "Unlock", act: open }}
      others={[{ label: "Cancel", keys: "Escape", act: () => go({ at: "unlock", userId }) }]}
    >
      <Field label="24 words">
        <textarea
          autoFocus
          rows={4}
          spellCheck={false}
          className="mono"
          value={written}
          onChange={(event) => setWritten(event.target.value)}
        />
      </Field>
      <NewPasswordFields label="New password" value={password} change={setPassword} />
    </Sheet>
  )
}
