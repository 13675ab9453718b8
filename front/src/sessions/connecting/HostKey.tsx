import type { HostKeyQuestion } from "../../backend"
import { Question } from "../../ui/Question"
import { plain } from "../../ui/text"
import { useKeys } from "../../vault/keys/store"
import { ForAgent } from "./ForAgent"

interface HostKeyProps {
  question: HostKeyQuestion
  pane: string
  /** Whether the connection is open, and the question is only about sending a password. */
  isConnected?: boolean
  answer: (accept: boolean) => unknown
}

/** Asks whether to trust a host key. A changed key must look different from a new one. */
export function HostKey({ question, pane, isConnected, answer }: HostKeyProps) {
  const { hostname, port, hop, storedFingerprint } = question
  const changed = !question.kind
  const identity = useKeys(({ identities }) => identities.get(question.identityId ?? ""))
  const { title, stake, yes } = texts(question)
  const trust = { label: isConnected ? "Trust" : yes, act: () => answer(true) }
  return (
    <Question
      title={title}
      state={changed ? "changed" : "asks"}
      warns={changed}
      cameByItself={!isConnected}
      main={{
        label: isConnected ? "Cancel" : "Don’t connect",
        keys: "Escape",
        act: () => answer(false),
      }}
      {...(changed ? { danger: trust } : { apart: trust })}
    >
      <ForAgent pane={pane} />
      <p>{stake}</p>
      <dl>
        <dt>Address</dt>
        <dd className="mono">
          {plain(hostname)}:{port}
          {hop && ` (jump host ${hop.index} of ${hop.count})`}
        </dd>
        {question.kind === "credential" && identity && (
          <>
            <dt>Identity</dt>
            <dd>{plain(identity.label)}</dd>
          </>
        )}
        {changed && (
          <>
            <dt>Saved key</dt>
            <dd className="mono">{storedFingerprint}</dd>
          </>
        )}
        <dt>{changed ? "New key" : "Fingerprint"}</dt>
        <dd className={changed ? "mono changed" : "mono"}>{question.actualFingerprint}</dd>
        <dt />
        <dd className="quiet">{plain(question.actualHostKeyType)}</dd>
      </dl>
    </Question>
  )
}

function texts({ kind, hostName: name, sendsPassword, storedFingerprint }: HostKeyQuestion) {
  switch (kind) {
    case "firstUse":
      if (storedFingerprint)
        return {
          title: `Trust the host key of ${name} on this computer, too?`,
          stake: `It’s the key that your vault has for this host, but you haven’t confirmed it on this computer yet.${sendsPassword ? " Your password is sent to whoever holds it." : ""}`,
          yes: "Trust and connect",
        }
      return {
        title: `Trust the host key of ${name}?`,
        stake: sendsPassword
          ? "This host’s key hasn’t been verified on this computer. Compare the fingerprint before you continue: your password is sent to whoever holds this key."
          : "This host’s key hasn’t been verified on this computer. Compare the fingerprint with the one from the host’s administrator.",
        yes: "Trust and connect",
      }
    case "credential":
      return {
        title: `Use your identity on ${name}?`,
        stake:
          "You chose to sign in to this host with your own identity. If you continue, its credentials are sent to this host.",
        yes: "Use identity",
      }
    default:
      return {
        title: `The host key of ${name} has changed`,
        stake: `Someone may be intercepting the connection. Continue only if you know why the key changed, for example because the server was reinstalled.${sendsPassword ? " Your saved password is sent to whoever holds the new key." : ""}`,
        yes: "Trust new key",
      }
  }
}
