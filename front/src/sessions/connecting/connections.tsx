import { create } from "zustand"

import { type JumpProgress, type SessionTab, call, on } from "../../backend"
import { closeQuestion, openQuestion } from "../../ui/questions"
import { keepHostKey, useHosts } from "../../vault/hosts/store"
import { type Wish, hearSecurityKey } from "../../vault/keys/securityKey"
import { HostKey } from "./HostKey"

/** How far a connection is that is being made. */
interface Progress {
  steps: readonly JumpProgress[]
  wish: Wish | null
}

/** By the sessions' ids. A connection has the same id as its session, so that also a page which hasn't begun it knows
 *  what it asks. */
export const useProgress = create<Record<string, Progress>>(() => ({}))

export const cancelConnecting = (sessionId: string) =>
  call("ssh_cancel_connection", { connectionId: sessionId })

/** Hears what a connection tells and asks while it's being made. */
export function follow({ id: pane, hostId }: Pick<SessionTab, "id" | "hostId">, sessionId: string) {
  const progress = (news: (before: Progress) => Partial<Progress>) =>
    useProgress.setState((all) => {
      const before = all[sessionId] ?? { steps: [], wish: null }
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
