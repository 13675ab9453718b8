import { create } from "zustand"

import {
  type JumpProgress,
  type SecretWanted,
  type SessionState,
  type SessionTab,
  call,
  on,
} from "../../backend"
import { type OpenQuestion, closeQuestion, openQuestion } from "../../ui/questions"
import { watch } from "../../ui/stores"
import { keepHostKey, useHosts } from "../../vault/hosts/store"
import { type Wish, hearSecurityKey } from "../../vault/keys/securityKey"
import { panesHere, useWorkspace } from "../../window/workspace"
import { HostKey } from "./HostKey"
import { KeyGone } from "./KeyGone"
import { SignIn } from "./SignIn"
import { keyGone, missingSecret, sayGone } from "./secrets"

/** How far a connection is that is being made. */
interface Progress {
  steps: readonly JumpProgress[]
  wish: Wish | null
  /** What would have let the user in. */
  wanted: SecretWanted | null
}

/** By the sessions' ids. A connection has the same id as its session, so that also a page which hasn't begun it knows
 *  what it asks. */
export const useProgress = create<Record<string, Progress>>(() => ({}))

export const cancelConnecting = (sessionId: string) =>
  call("ssh_cancel_connection", { connectionId: sessionId })

/** A connection that couldn't be made. */
interface Refusal {
  connectionId: string
  hostId: string
  /** In the back end's words. */
  why: string
  /** The id and the place of the question that it leads to: see `OpenQuestion`. */
  id: string
  place: string
  connect: () => unknown
  /** Nothing that one can type or choose would help, or nobody wants to. Gets the reason for the user. */
  giveUp: (why: string) => unknown
}

/** Asks for what would have let the user in. */
export function askWhatHelps({ connectionId, hostId, why, id, place, connect, giveUp }: Refusal) {
  const ask = (show: OpenQuestion["show"]) => openQuestion({ id, place, show })
  const closing = (then: () => unknown) => () => {
    closeQuestion(id)
    return then()
  }
  const gone = keyGone(hostId, why)
  if (gone)
    return ask((here) => <KeyGone {...{ ...gone, here }} giveUp={closing(() => giveUp(sayGone(gone)))} />)
  const { steps = [], wanted = null } = useProgress.getState()[connectionId] ?? {}
  const secret = wanted && missingSecret(wanted)
  if (!secret) return giveUp(why)
  ask((here) => (
    <SignIn {...{ secret, steps, here }} connect={closing(connect)} giveUp={closing(() => giveUp(why))} />
  ))
}

/** Hears what a connection tells and asks while it's being made. */
export function followConnection({ id: pane, hostId }: Pick<SessionTab, "id" | "hostId">, sessionId: string) {
  const progress = (news: (before: Progress) => Partial<Progress>) =>
    useProgress.setState((all) => {
      const before = all[sessionId] ?? { steps: [], wish: null, wanted: null }
      return { [sessionId]: { ...before, ...news(before) } }
    })
  const hosts = [hostId!, ...(useHosts.getState().hosts.get(hostId!)?.jumpHostIds ?? [])]
  const stops = [
    on("ssh-jump-progress", (step) => {
      if (step.connectionId !== sessionId) return
      closeQuestion(sessionId)
      progress(({ steps }) => ({ steps: [...steps, step] }))
    }),
    on(`ssh-fingerprint-mismatch-${sessionId}`, (question) =>
      openQuestion({
        id: sessionId,
        place: pane,
        show: (here) => <HostKey question={question} here={here} />,
      }),
    ),
    on("ssh-secret-wanted", (wanted) => wanted.connectionId === sessionId && progress(() => ({ wanted }))),
    hearSecurityKey([sessionId], (wish) => progress(() => ({ wish }))),
    ...hosts.flatMap((host) => [
      on(`ssh-fingerprint-saved-${host}`, ({ fingerprint }) => keepHostKey(host, fingerprint)),
      on(`ssh-fingerprint-updated-${host}`, ({ fingerprint }) => keepHostKey(host, fingerprint)),
    ]),
  ]
  return () => {
    stops.forEach((stop) => stop())
    closeQuestion(sessionId)
    useProgress.setState(({ [sessionId]: _over, ...others }) => others, true)
  }
}

/** Panes that connect to hosts. */
interface Kind {
  sessionOf: (tab: SessionTab) => string | null
  connect: (pane: string) => Promise<unknown>
  connected?: (pane: string) => void
  /** It couldn't be, and nothing that one can type would help. */
  failed: (pane: string, why: string) => void
}

/** Keeps to the connections that this window's panes of a kind make, until the function that it gives is called. */
export function followConnections({ sessionOf, connect, connected, failed }: Kind) {
  const followed = new Map<string, () => void>()
  const refused = ({ id: pane, hostId, metadata }: SessionTab, connectionId: string) =>
    askWhatHelps({
      connectionId,
      hostId: hostId!,
      why: metadata.errorMessage ?? "",
      id: pane,
      place: pane,
      connect: () => connect(pane),
      giveUp: (why) => failed(pane, why),
    })
  const look = (state: SessionState) => {
    const ours = panesHere(state)
    for (const tab of ours) {
      const sessionId = sessionOf(tab)
      if (tab.status === "connecting" && sessionId && !followed.has(sessionId))
        followed.set(sessionId, followConnection(tab, sessionId))
    }
    for (const [sessionId, stop] of followed) {
      const tab = ours.find((tab) => sessionOf(tab) === sessionId)
      if (tab?.status === "connecting") continue
      followed.delete(sessionId)
      if (tab?.status === "connected") connected?.(tab.id)
      if (tab?.status === "error") refused(tab, sessionId)
      stop()
    }
  }
  const stop = watch(useWorkspace, look)
  return () => {
    stop()
    followed.forEach((stop) => stop())
  }
}
