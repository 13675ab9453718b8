import { useState } from "react"

import { Field, Secret } from "../ui/Form"
import { Sheet } from "./Sheet"
import { go, recover } from "./store"

export function Recover({ userId }: { userId: string }) {
  const [words, setWords] = useState("")
  const [password, setPassword] = useState("")
  const open = () => recover(userId, words.trim().toLowerCase().split(/\s+/).join(" "), password)
  return (
    <Sheet
      title="Open with the recovery words"
      main={{ label: "Recover", act: open }}
      others={[{ label: "Cancel", act: () => go({ at: "unlock", userId }) }]}
    >
      <Field label="24 words">
        <textarea
          autoFocus
          rows={4}
          spellCheck={false}
          className="mono"
          value={words}
          onChange={(event) => setWords(event.target.value)}
        />
      </Field>
      <Secret label="New password" value={password} change={setPassword} />
    </Sheet>
  )
}
