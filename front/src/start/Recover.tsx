import { useState } from "react"

import { Field, Form } from "../ui/Form"
import { go, recover } from "./store"

export function Recover({ userId }: { userId: string }) {
  const [words, setWords] = useState("")
  const [password, setPassword] = useState("")

  return (
    <section>
      <h1>Open with the recovery words</h1>
      <Form
        submit="Recover"
        onSubmit={() => recover(userId, words.trim().toLowerCase().split(/\s+/).join(" "), password)}
        actions={
          <button type="button" onClick={() => go({ at: "unlock", userId })}>
            Cancel
          </button>
        }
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
        <Field label="New password">
          <input
            type="password"
            value={password}
            onChange={(event) => setPassword(event.target.value)}
            placeholder="None"
          />
        </Field>
      </Form>
    </section>
  )
}
