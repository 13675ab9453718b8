import { create } from "zustand"

import {
  type Connected,
  type HostKeyQuestion,
  type JumpProgress,
  type SessionEnd,
  type SessionLog,
  call,
  on,
} from "../../backend"
import { hostUsed, keepHostKey, useHosts } from "../../vault/hosts/store"
import { type Wish, hearSecurityKey } from "../../vault/keys/securityKey"
import { Screen } from "./screen"

/** A terminal's tab. Connecting again keeps the tab and its screen, and begins a new session. */
export interface Tab {
  id: string
  hostId: string
  name: string
  sessionId: string
  connectionId: string
  phase: Phase
  log: SessionLog | null
}

export type Phase =
  | { at: "connecting"; steps: JumpProgress[]; question: HostKeyQuestion | null; wish: Wish | null }
  | { at: "open" }
  | { at: "failed"; reason: string }
  | { at: "ended"; end: SessionEnd | null }

interface Sessions {
  tabs: Tab[]
}

export const useSessions = create<Sessions>(() => ({ tabs: [] }))

const screens = new Map<string, Screen>()
export const screenOf = (tab: string) => screens.get(tab)!

const find = (id: string) => useSessions.getState().tabs.find((tab) => tab.id === id)

function change(id: string, change: Partial<Tab> | ((tab: Tab) => Partial<Tab>)) {
  useSessions.setState(({ tabs }) => ({
    tabs: tabs.map((tab) =>
      tab.id === id ? { ...tab, ...(typeof change === "function" ? change(tab) : change) } : tab,
    ),
  }))
}

/** Opens a tab for a host and begins to connect. Gives the tab's id. */
export function openTerminal(hostId: string): string {
  const id = crypto.randomUUID()
  const name = useHosts.getState().hosts.get(hostId)?.name ?? ""
  screens.set(id, new Screen())
  const tab: Tab = { id, hostId, name, sessionId: "", connectionId: "", phase: connecting(), log: null }
  useSessions.setState(({ tabs }) => ({ tabs: [...tabs, tab] }))
  connect(id)
  return id
}

const connecting = (): Phase => ({ at: "connecting", steps: [], question: null, wish: null })

export async function connect(id: string) {
  const tab = find(id)
  if (!tab) return
  const sessionId = crypto.randomUUID()
  const connectionId = crypto.randomUUID()
  change(id, { sessionId, connectionId, phase: connecting(), log: null })

  /** What's heard counts only while this attempt is the tab's. */
  const progress = (news: (phase: Extract<Phase, { at: "connecting" }>) => Partial<Phase>) =>
    change(id, ({ phase, ...tab }) =>
      phase.at === "connecting" && tab.sessionId === sessionId
        ? { phase: { ...phase, ...news(phase) } as Phase }
        : {},
    )
  const listening = [
    on("ssh-jump-progress", (step) => {
      if (step.connectionId === connectionId)
        progress(({ steps }) => ({ steps: [...steps, step], question: null }))
    }),
    on(`ssh-fingerprint-mismatch-${connectionId}`, (question) => progress(() => ({ question }))),
    hearSecurityKey([connectionId, sessionId], (wish) => progress(() => ({ wish }))),
    ...[tab.hostId, ...(useHosts.getState().hosts.get(tab.hostId)?.jumpHostIds ?? [])].flatMap((host) => [
      on(`ssh-fingerprint-saved-${host}`, () => keepHostKey(host)),
      on(`ssh-fingerprint-updated-${host}`, () => keepHostKey(host)),
    ]),
  ]

  const screen = screenOf(id)
  screen.listen(sessionId)
  const stopLog = on("ssh-session-log", (log) => {
    if (log.sessionId === sessionId) change(id, { log })
  })
  const stopEnd = on(`ssh-disconnected-${sessionId}`, (end) => {
    forget()
    if (find(id)?.sessionId !== sessionId) return
    screen.leave()
    change(id, { phase: { at: "ended", end } })
  })

  const forget = () => {
    stopLog()
    stopEnd()
  }

  try {
    const input = { hostEntryId: tab.hostId, connectionId, sessionId }
    const answer: Connected = JSON.parse(await call("ssh_connect_with_vault_entry", { input }))
    if (!find(id)) return await call("ssh_disconnect", { sessionId })
    hostUsed(tab.hostId)
    if (find(id)?.phase.at !== "connecting") return
    change(id, { phase: { at: "open" }, log: answer.sessionLog })
    screen.begin()
  } catch (reason) {
    forget()
    if (!find(id)) return
    screen.leave()
    change(id, { phase: { at: "failed", reason: String(reason) } })
  } finally {
    listening.forEach((stop) => stop())
  }
}

export async function answerHostKey(id: string, accept: boolean) {
  const tab = find(id)
  if (tab?.phase.at !== "connecting" || !tab.phase.question) return
  const { question } = tab.phase
  const { connectionId, questionId } = question
  await call("ssh_confirm_fingerprint", { connectionId, questionId, accept })
  // The next question may have come before this one's answer has returned.
  change(id, ({ phase }) =>
    phase.at === "connecting" && phase.question === question ? { phase: { ...phase, question: null } } : {},
  )
}

/** Ends whatever the tab does, and the tab. */
export async function closeTerminal(id: string) {
  const tab = find(id)
  if (!tab) return
  useSessions.setState(({ tabs }) => ({ tabs: tabs.filter((other) => other.id !== id) }))
  screens.get(id)?.dispose()
  screens.delete(id)
  if (tab.phase.at === "connecting") await call("ssh_cancel_connection", { connectionId: tab.connectionId })
  else if (tab.phase.at === "open") await call("ssh_disconnect", { sessionId: tab.sessionId })
}

export const cancelConnecting = (tab: Tab) =>
  call("ssh_cancel_connection", { connectionId: tab.connectionId })

export function forgetSessions() {
  for (const screen of screens.values()) screen.dispose()
  screens.clear()
  useSessions.setState({ tabs: [] })
}
