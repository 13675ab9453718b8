import { create } from "zustand"

import {
  type JumpProgress,
  type SecretWanted,
  type SessionState,
  type SessionTab,
  call,
  on,
} from "../../backend"
import { closeQuestion, openQuestion } from "../../ui/questions"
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

/** Panes that connect to hosts. */
interface Kind {
  sessionOf: (tab: SessionTab) => string | null
  connect: (pane: string) => Promise<unknown>
  connected?: (pane: string) => void
  /** It couldn't be, and nothing that one can type would help. */
  failed: (pane: string, why: string) => void
}

/** A connection couldn't be made: asks for what would have helped, or says why. */
function refused({ sessionOf, connect, failed }: Kind, tab: SessionTab) {
  const pane = tab.id
  const errorMessage = tab.metadata.errorMessage ?? ""
  const { steps = [], wanted = null } = useProgress.getState()[sessionOf(tab)!] ?? {}
  const gone = keyGone(tab.hostId!, errorMessage)
  const giveUp = () => {
    closeQuestion(pane)
    failed(pane, gone ? sayGone(gone) : errorMessage)
  }
  if (gone)
    return openQuestion({
      id: pane,
      place: pane,
      show: (here) => <KeyGone {...{ ...gone, giveUp, here }} />,
    })
  const secret = wanted && missingSecret(wanted)
  if (!secret) return failed(pane, errorMessage)
  openQuestion({
    id: pane,
    place: pane,
    show: (here) => <SignIn {...{ secret, steps, giveUp, here }} connect={() => connect(pane)} />,
  })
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
  }
}

/** Keeps to the connections that this window's panes of a kind make, until the function that it gives is called. */
export function followConnections(kind: Kind) {
  const followed = new Map<string, () => void>()
  const look = (state: SessionState) => {
    const ours = panesHere(state)
    for (const tab of ours) {
      const sessionId = kind.sessionOf(tab)
      if (tab.status === "connecting" && sessionId && !followed.has(sessionId))
        followed.set(sessionId, followConnection(tab, sessionId))
    }
    for (const [sessionId, stop] of followed) {
      const tab = ours.find((tab) => kind.sessionOf(tab) === sessionId)
      if (tab?.status === "connecting") continue
      stop()
      followed.delete(sessionId)
      if (tab?.status === "connected") kind.connected?.(tab.id)
      if (tab?.status === "error") refused(kind, tab)
    }
  }
  look(useWorkspace.getState())
  const stop = useWorkspace.subscribe(look)
  return () => {
    stop()
    followed.forEach((stop) => stop())
  }
}
