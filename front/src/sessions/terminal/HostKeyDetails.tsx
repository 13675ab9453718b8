import { useState } from "react"

import { type SessionTab, call } from "../../backend"
import { Field } from "../../ui/Form"
import { Question } from "../../ui/Question"
import { State } from "../../ui/State"
import { closeQuestion, openQuestion } from "../../ui/questions"
import { type HostKey, compareKey, readKey } from "./hostKey"

interface HostKeyDetailsProps {
  title: string
  hostKey: HostKey
  close: () => void
}

const words = {
  same: { state: "done", text: "This is the same key." },
  other: { state: "changed", text: "This is a different key." },
  unclear: { state: "waiting", text: "Enter a SHA256 fingerprint or a public key." },
} as const

/** Shows the host key of a connection, so that the user can compare it with what the host's administrator says. */
function HostKeyDetails({ title, hostKey, close }: HostKeyDetailsProps) {
  const [typed, setTyped] = useState("")
  const result = typed.trim() && words[compareKey(hostKey, typed)]
  return (
    <Question title={`Host key of ${title}`} main={{ label: "Close", keys: "Escape", act: close }}>
      <dl>
        <dt>Fingerprint</dt>
        <dd className="mono">{hostKey.fingerprint}</dd>
        <dt>Public key</dt>
        <dd className="mono">{`${hostKey.type} ${hostKey.key}`}</dd>
      </dl>
      <Field label="Compare with">
        <input
          spellCheck={false}
          placeholder="Fingerprint or public key"
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
        />
      </Field>
      <p className="compared" role="status">
        {result && (
          <>
            <State is={result.state} /> {result.text}
          </>
        )}
      </p>
    </Question>
  )
}

export async function showHostKey({ id: pane, title, sshSessionId }: SessionTab) {
  const hostKey = await readKey(await call("ssh_get_server_key", { sessionId: sshSessionId! }))
  const id = `${pane}-host-key`
  const close = () => closeQuestion(id)
  openQuestion({
    id,
    place: pane,
    show: () => <HostKeyDetails {...{ title, hostKey, close }} />,
  })
}
