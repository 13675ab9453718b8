import type { HostKeyQuestion } from "../../backend"
import { useAction } from "../../ui/useAction"
import { answerHostKey } from "./sessions"

/** Whether to trust a host's key. A changed key mustn't look like a new one. */
export function HostKey({ id, question }: { id: string; question: HostKeyQuestion }) {
  const { run, error } = useAction((accept: boolean) => answerHostKey(id, accept))
  const changed = !question.kind
  const { title, stake, yes } = texts(question)

  return (
    <section
      className={`connecting asks ${changed ? "changed" : ""}`}
      role="alertdialog"
      aria-label={title}
      onKeyDown={(event) => event.key === "Escape" && run(false)}
    >
      <h1>{title}</h1>
      <p>{stake}</p>
      <dl>
        <dt>Address</dt>
        <dd>
          {question.hostname}:{question.port}
          {question.hop && ` (jump host ${question.hop.index} of ${question.hop.count})`}
        </dd>
        {changed && (
          <>
            <dt>Known key</dt>
            <dd>{question.storedFingerprint}</dd>
          </>
        )}
        <dt>{changed ? "Key now" : "Its key"}</dt>
        <dd>
          {question.actualFingerprint}
          <small>{question.actualHostKeyType}</small>
        </dd>
      </dl>
      {error && <p role="alert">{error}</p>}
      <div className="form-actions">
        <button className={changed ? "primary" : ""} autoFocus={changed} onClick={() => run(false)}>
          Don't connect
        </button>
        <button className={changed ? "danger" : "primary"} autoFocus={!changed} onClick={() => run(true)}>
          {yes}
        </button>
      </div>
    </section>
  )
}

function texts({ kind, hostName, sendsPassword }: HostKeyQuestion) {
  switch (kind) {
    case "firstUse":
      return {
        title: `Is this ${hostName}?`,
        stake: sendsPassword
          ? "This computer hasn't confirmed the host's key yet. If you go on, whoever holds the key gets your password."
          : "This computer hasn't confirmed the host's key yet. Compare it with what the host's owner tells you.",
        yes: "Trust and connect",
      }
    case "credential":
      return {
        title: `Use your identity on ${hostName}?`,
        stake:
          "You chose to sign in with an identity of your own. If you go on, this host gets its credentials.",
        yes: "Use it here",
      }
    default:
      return {
        title: `The key of ${hostName} has changed`,
        stake:
          "Somebody may be between you and the host, reading along. It's only harmless if you know why the key is new: a reinstalled server, say.",
        yes: "Trust the new key",
      }
  }
}
