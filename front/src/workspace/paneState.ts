import { useMemo } from "react"

import type { SessionTab, TabStatus } from "../backend"
import type { StateName } from "../ui/State"
import { useQuestions } from "../ui/questions"
import { isOffline, useWorkspace } from "./workspace"

const states: Record<TabStatus, StateName> = {
  connecting: "running",
  connected: "open",
  disconnected: "stopped",
  error: "lost",
}

/** Whether the last attempt to connect a pane has failed. Otherwise its session has ended, or was lost. A failed
 *  attempt clears the home folder on a host. */
export const failedToConnect = ({ type, status, metadata }: SessionTab) =>
  isOffline(status) && (type === "ssh" ? !!metadata.errorKind : type === "sftp" && !metadata.remoteHome)

/** Returns the state of a pane's session, if it has one. */
export function stateOf(pane: SessionTab, isAsked: (pane: SessionTab) => boolean): StateName | undefined {
  if (isAsked(pane)) return "asks"
  if (pane.type === "welcome") return undefined
  if (pane.silent) return "waiting"
  return failedToConnect(pane) ? "failed" : states[pane.status]
}

/** Returns a function that tells whether a question is open in a pane. */
export function useAsked() {
  const { questions } = useQuestions()
  return (pane: SessionTab) => questions.some(({ place }) => place === pane.id)
}

export interface HostState {
  state: StateName
  word: string
}

/** If there are several sessions on a host, the one in the best state counts. Ended ones don't. */
const ofHost: HostState[] = [
  { state: "open", word: "connected" },
  { state: "running", word: "connecting" },
  { state: "asks", word: "needs input" },
  { state: "waiting", word: "not responding" },
  { state: "lost", word: "disconnected" },
]

/** Returns the state of each host that has an open session, by host id. */
export function hostStates(panes: readonly SessionTab[], isAsked: (pane: SessionTab) => boolean) {
  const best = new Map<string, number>()
  for (const pane of panes) {
    const rank = ofHost.findIndex(({ state }) => state === stateOf(pane, isAsked))
    if (pane.hostId && rank >= 0) best.set(pane.hostId, Math.min(rank, best.get(pane.hostId) ?? rank))
  }
  return new Map([...best].map(([id, rank]) => [id, ofHost[rank]!]))
}

/** Returns the same for the tabs of all windows. */
export function useHostStates(): ReadonlyMap<string, HostState> {
  const tabs = useWorkspace(({ tabs }) => tabs)
  const { questions } = useQuestions()
  const isAsked = useAsked()
  return useMemo(() => hostStates(Object.values(tabs), isAsked), [tabs, questions])
}
