import type { ReactNode } from "react"
import { create } from "zustand"

import {
  type AcceptedKey,
  type HostKeyQuestion,
  type HostMessage,
  type JumpProgress,
  type SecretWanted,
  type SessionTab,
  call,
  on,
} from "../../backend"
import { type OpenQuestion, closeQuestion, openQuestion, useQuestions } from "../../ui/questions"
import { noteHostKey } from "../../vault/hosts/hostKeys"
import { keepHostKey, keepHostSignInKey } from "../../vault/hosts/changeHost"
import { useHosts } from "../../vault/hosts/store"
import { type KeyPrompt, hearSecurityKey } from "../../vault/keys/securityKey"
import { type ConnectAs, asSaved } from "./connectAs"
import { HostKey } from "./HostKey"
import { HostWaits } from "./HostWaits"
import { jumpHostsOf } from "../../vault/hosts/route"
import { secretAccepted } from "./secrets"

/** More would push the question about them out of sight. */
const mostMessages = 5

/** The progress of a connection that is being opened. */
interface Progress {
  /** When it began, as `performance.now()` gives it. */
  since: number
  /** The user's choices for it. */
  chosen: ConnectAs
  steps: readonly JumpProgress[]
  /** What the server that the connection has reached says to the user, such as a link to sign in with. */
  messages: readonly HostMessage[]
  prompt: KeyPrompt | null
  /** Whether one of its keys is being decrypted, which may take a while. */
  decrypts?: boolean
  /** The secret that was missing or rejected when signing in. */
  wanted: SecretWanted | null
}

/** Progress by session id. A connection has the same id as its session, so a page that didn't start the connection can
 *  show its questions too. */
export const useProgress = create<Record<string, Progress>>(() => ({}))

export const cancelConnecting = (sessionId: string) =>
  call("ssh_cancel_connection", { connectionId: sessionId })

/** Saves the secrets that the user typed for a host, as it has accepted them. */
export function signedIn(connectionId: string, hostId: string) {
  const { chosen = asSaved, since = 0 } = useProgress.getState()[connectionId] ?? {}
  return secretAccepted(hostId, chosen, since)
}

/** A question of a connection. */
interface Asked extends OpenQuestion {
  about: string
  answer: (accept: boolean) => Promise<void>
}

/** What the user decides about: the same for several panes that connect to a new host at once. */
const aboutKey = ({
  kind,
  hostId,
  hostname,
  port,
  identityId,
  actualFingerprint,
  sendsPassword,
}: HostKeyQuestion) =>
  JSON.stringify([kind, hostId, hostname, port, identityId, actualFingerprint, sendsPassword])

/** Shows the progress and the questions of a connection until the returned function is called. Saves the keys that its
 *  hosts have accepted. */
export function followConnection(
  { id: pane, hostId }: Pick<SessionTab, "id" | "hostId">,
  sessionId: string,
  chosen = asSaved,
) {
  const progress = (news: (before: Progress) => Partial<Progress>) =>
    useProgress.setState((all) => {
      const before = all[sessionId] ?? {
        since: performance.now(),
        chosen,
        steps: [],
        messages: [],
        prompt: null,
        wanted: null,
      }
      return { [sessionId]: { ...before, ...news(before) } }
    })
  progress(() => ({}))
  /** The id of its question. Several panes may connect the same session. */
  const id = `${pane} ${sessionId}`
  /** `show` needs a key, so that a second click doesn't answer the next question. Open questions with the same `about`
   *  are accepted together. */
  const ask = (
    questionId: string,
    show: (answer: (accept: boolean) => Promise<void>) => ReactNode,
    about = questionId,
  ) => {
    const answer = async (accept: boolean) => {
      await call("ssh_confirm_fingerprint", { connectionId: sessionId, questionId, accept })
      // The next question may already be open when this answer returns.
      if (useQuestions.getState().questions.includes(asked)) closeQuestion(id)
      const others = useQuestions.getState().questions.filter((other) => other.id !== id) as Asked[]
      const same = accept && others.find((other) => other.about === about)
      if (same) await same.answer(true).catch(() => {}) // its connection may have ended
    }
    const asked: Asked = { id, place: pane, show: () => show(answer), about, answer }
    openQuestion(asked)
  }
  const asking = useQuestions.getState().questions.find((other) => other.id.endsWith(` ${sessionId}`))
  if (asking) openQuestion({ ...asking, id, place: pane }) // this page has already received its event
  const hosts = [...jumpHostsOf(hostId!, useHosts.getState().hosts), hostId!]
  const accepted = new Map<string, AcceptedKey>()
  const accept = (key: AcceptedKey) => {
    accepted.set(key.hostId, key)
    if (!key.wasStored) keepHostKey(key.hostId, key.fingerprint, key.way)
  }
  const stops = [
    on("ssh-jump-progress", (step) => {
      if (step.connectionId !== sessionId) return
      closeQuestion(id)
      if (step.stage === "signedIn") signedIn(sessionId, step.hostId)
      progress(({ steps }) => ({ steps: [...steps, step], messages: [] }))
    }),
    on("ssh-host-message", (message) => {
      if (message.connectionId !== sessionId) return
      progress(({ messages }) => ({ messages: [...new Set([...messages, message])].slice(-mostMessages) }))
      const { questionId } = message
      const { messages } = useProgress.getState()[sessionId]!
      const giveUp = () => cancelConnecting(sessionId)
      if (questionId)
        ask(questionId, (answer) => <HostWaits key={questionId} {...{ pane, messages, answer, giveUp }} />)
    }),
    on(`ssh-fingerprint-mismatch-${sessionId}`, (question) =>
      ask(
        question.questionId,
        (answer) => <HostKey key={question.questionId} {...{ question, pane, answer }} />,
        aboutKey(question),
      ),
    ),
    on("ssh-secret-wanted", (wanted) => wanted.connectionId === sessionId && progress(() => ({ wanted }))),
    hearSecurityKey([sessionId], (prompt) => progress(() => ({ prompt }))),
    on("ssh-key-decrypt-start", (key) => key.sessionId === sessionId && progress(() => ({ decrypts: true }))),
    on(
      "ssh-key-decrypt-complete",
      (key) => key.sessionId === sessionId && progress(() => ({ decrypts: false })),
    ),
    ...hosts.flatMap((host) => [
      on(`ssh-fingerprint-saved-${host}`, accept),
      on(`ssh-fingerprint-updated-${host}`, accept),
      on(`ssh-key-found-${host}`, ({ keyId }) => keepHostSignInKey(host, keyId)),
    ]),
  ]
  return () => {
    stops.forEach((stop) => stop())
    accepted.forEach(noteHostKey) // once per connection: all connections to a host receive its events
    closeQuestion(id)
    useProgress.setState(({ [sessionId]: _over, ...others }) => others, true)
  }
}
