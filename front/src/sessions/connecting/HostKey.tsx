import { type HostKeyQuestion, call } from "../../backend"
import { Question } from "../../ui/Question"
import { plain } from "../../ui/text"

/** Whether to trust a host's key. A changed key mustn't look like a new one. */
export function HostKey({ question, here }: { question: HostKeyQuestion; here: boolean }) {
  const { connectionId, questionId, hostname, port, hop, storedFingerprint } = question
  const answer = (accept: boolean) => () =>
    call("ssh_confirm_fingerprint", { connectionId, questionId, accept })
  const changed = !question.kind
  const { title, stake, yes } = texts(question)
  const trust = { label: yes, act: answer(true) }
  return (
    <Question
      title={title}
      state={changed ? "changed" : "asks"}
      warns={changed}
      here={here}
      cameByItself
      main={{ label: "Don’t connect", keys: "Escape", act: answer(false) }}
      {...(changed ? { danger: trust } : { apart: trust })}
    >
      <p>{stake}</p>
      <dl>
        <dt>Address</dt>
        <dd className="mono">
          {plain(hostname)}:{port}
          {hop && ` (jump host ${hop.index} of ${hop.count})`}
        </dd>
        {changed && (
          <>
            <dt>Known key</dt>
            <dd className="mono">{storedFingerprint}</dd>
          </>
        )}
        <dt>{changed ? "Key now" : "Its key"}</dt>
        <dd className={changed ? "mono changed" : "mono"}>{question.actualFingerprint}</dd>
        <dt />
        <dd className="quiet">{plain(question.actualHostKeyType)}</dd>
      </dl>
    </Question>
  )
}

function texts({ kind, hostName: name, sendsPassword }: HostKeyQuestion) {
  switch (kind) {
    case "firstUse":
      return {
        title: `Is this ${name}?`,
        stake: sendsPassword
          ? "This computer hasn’t confirmed the host’s key yet. If you go on, whoever holds the key gets your password."
          : "This computer hasn’t confirmed the host’s key yet. Compare it with what the host’s owner tells you.",
        yes: "Trust and connect",
      }
    case "credential":
      return {
        title: `Use your identity on ${name}?`,
        stake:
          "You chose to sign in with an identity of your own. If you go on, this host gets its credentials.",
        yes: "Use it here",
      }
    default:
      return {
        title: `The key of ${name} has changed`,
        stake:
          "Somebody may be between you and the host, reading along. It’s only harmless if you know why the key is new: a reinstalled server, say.",
        yes: "Trust the new key",
      }
  }
}
