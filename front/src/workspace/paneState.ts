import { useMemo } from "react"

import type { SessionTab, TabStatus } from "../backend"
import type { StateName } from "../ui/State"
import { useQuestions } from "../ui/questions"
import { useWorkspace } from "./workspace"

const states: Record<TabStatus, StateName> = {
  connecting: "running",
  connected: "open",
  disconnected: "stopped",
  error: "lost",
}

/** What has never been there isn't lost. */
const neverWas = ({ type, metadata }: SessionTab) =>
  type === "ssh"
    ? !!metadata.errorMessage
    : type === "sftp" && !metadata.remoteHome && !metadata.fileSessionId

/** How the session of a pane fares, if it's there to have one. */
export function stateOf(pane: SessionTab, isAsked: (pane: SessionTab) => boolean): StateName | undefined {
  if (isAsked(pane)) return "asks"
  if (pane.type === "welcome") return undefined
  const isOver = pane.status === "disconnected" || pane.status === "error"
  return isOver && neverWas(pane) ? "failed" : states[pane.status]
}

/** Whether a question waits in a pane. */
export function useAsked() {
  const { questions } = useQuestions()
  return (pane: SessionTab) => questions.some(({ place }) => place === pane.id)
}

export interface HostState {
  state: StateName
  word: string
}

/** Of several sessions on a host, the one that works best counts. Those that have ended don't. */
const ofHost: HostState[] = [
  { state: "open", word: "connected" },
  { state: "running", word: "connecting" },
  { state: "asks", word: "needs input" },
  { state: "lost", word: "disconnected" },
]

/** How the hosts fare on which something is open, by their ids. */
export function hostStates(panes: readonly SessionTab[], isAsked: (pane: SessionTab) => boolean) {
  const best = new Map<string, number>()
  for (const pane of panes) {
    const rank = ofHost.findIndex(({ state }) => state === stateOf(pane, isAsked))
    if (pane.hostId && rank >= 0) best.set(pane.hostId, Math.min(rank, best.get(pane.hostId) ?? rank))
  }
  return new Map([...best].map(([id, rank]) => [id, ofHost[rank]!]))
}

/** The same for the tabs of all windows. */
export function useHostStates(): ReadonlyMap<string, HostState> {
  const tabs = useWorkspace(({ tabs }) => tabs)
  const { questions } = useQuestions()
  const isAsked = useAsked()
  return useMemo(() => hostStates(Object.values(tabs), isAsked), [tabs, questions])
}
