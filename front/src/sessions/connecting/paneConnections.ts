import type { SecretWanted, SessionState, SessionTab, TabStatus } from "../../backend"
import { closeQuestion } from "../../ui/questions"
import { until, watch } from "../../ui/stores"
import { useHosts } from "../../vault/hosts/store"
import { useKeys } from "../../vault/keys/store"
import { changeTab, isOffline, panesHere, tabNow, useWorkspace } from "../../workspace/workspace"
import { askWhatHelps } from "./askWhatHelps"
import { type ConnectAs, connectAsOf } from "./connectAs"
import { followConnection, signedIn, useProgress } from "./connection"

// Connects the panes of this window: terminals, file lists and editors.

/** A kind of pane that connects to hosts. */
interface Kind {
  sessionOf: (tab: SessionTab) => string | null
  connect: (pane: string) => Promise<unknown>
  connected?: (pane: string) => void
  /** Called when a disconnected pane connects its session again, or another pane does that. */
  returns?: (pane: string) => void
  /** Called when connecting failed and no input from the user would help. */
  failed: (pane: string, why: string) => void
}

const kinds = new Set<Kind>()

/** Returns the disconnected panes of this window, with the function that reconnects each. */
export const disconnectedPanes = (state: SessionState) =>
  panesHere(state).flatMap((tab) => {
    const kind = tab.status === "error" && [...kinds].find(({ sessionOf }) => sessionOf(tab))
    return kind ? [{ pane: tab.id, connect: () => kind.connect(tab.id) }] : []
  })

const beginning = new Set<string>()

/** Runs the first steps of connecting a pane, until its status shows that it connects. Returns false if they are under way
 *  already: the user may press "Reconnect" twice. */
export async function beginOnce(pane: string, begin: () => Promise<unknown>): Promise<boolean> {
  if (beginning.has(pane)) return false
  beginning.add(pane)
  await begin().finally(() => beginning.delete(pane))
  return true
}

/** Reconnects a pane. New choices are saved with its tab first. */
export async function connectPane(pane: string, connect: (pane: string) => unknown, chosen?: ConnectAs) {
  if (chosen) {
    const connectAs = JSON.stringify(chosen)
    await changeTab(pane, { metadata: { connectAs } })
    await until(useWorkspace, ({ tabs }) => !tabs[pane] || tabs[pane].metadata.connectAs === connectAs)
  }
  await connect(pane)
}

/** Connects the panes that ask for a one-time code on the way to a terminal's host: they share its connection. */
function connectBeside(terminal: SessionTab) {
  for (const { pane, connect } of disconnectedPanes(useWorkspace.getState())) {
    const { type, hostId, metadata } = tabNow(pane)!
    const { wanted, connectAs } = metadata
    const asks = wanted && (JSON.parse(wanted) as SecretWanted).secret === "code"
    const isBeside = hostId === terminal.hostId && connectAs === terminal.metadata.connectAs
    if (!asks || !isBeside || type === "ssh") continue
    closeQuestion(pane)
    connect()
  }
}

const isLoaded = ({ loading }: { loading: boolean }) => !loading

/** Follows the connections of this window's panes of one kind until the returned function is called. */
export function followConnections(kind: Kind) {
  const { sessionOf, connect, connected, returns, failed } = kind
  kinds.add(kind)
  // By pane and session, as several panes may use one session.
  const keyOf = (tab: SessionTab) => `${tab.id} ${sessionOf(tab)}`
  /** Those that are connecting, each with the function that stops following it. */
  const connecting = new Map<string, () => void>()
  /** Those that this page has seen, with their last status. */
  const known = new Map<string, TabStatus>()

  const ask = (tab: SessionTab, connectionId: string, wanted: SecretWanted | null) => {
    const { id: pane, hostId, metadata } = tab
    askWhatHelps({
      connectionId,
      wanted,
      hostId: hostId!,
      why: metadata.errorMessage ?? "",
      kind: metadata.errorKind ?? "other",
      id: pane,
      place: pane,
      chosen: connectAsOf(tab),
      connect: (chosen) => connectPane(pane, connect, chosen),
      giveUp: (errorMessage) => {
        changeTab(pane, { metadata: { wanted: null, errorMessage } })
        failed(pane, errorMessage)
      },
    })
  }
  /** Asks for the secret that was missing while another page showed the pane. */
  const askAgain = async (pane: string, sessionId: string) => {
    await Promise.all([until(useHosts, isLoaded), until(useKeys, isLoaded)])
    const tab = tabNow(pane)
    if (tab?.metadata.wanted && sessionOf(tab) === sessionId)
      ask(tab, sessionId, JSON.parse(tab.metadata.wanted) as SecretWanted)
  }
  const ended = (tab: SessionTab, sessionId: string) => {
    if (tab.status === "connected") {
      signedIn(sessionId, tab.hostId!)
      connected?.(tab.id)
      if (tab.type === "ssh") connectBeside(tab)
    }
    if (tab.status !== "error") return
    const wanted = useProgress.getState()[sessionId]?.wanted ?? null
    // Stored with the tab, so that the page that shows it next can ask too.
    changeTab(tab.id, { metadata: { wanted: wanted && JSON.stringify(wanted) } })
    ask(tab, sessionId, wanted)
  }

  const update = (state: SessionState) => {
    const ours = new Map(panesHere(state).map((tab) => [keyOf(tab), tab]))
    for (const [key, tab] of ours) {
      const { id, status, metadata } = tab
      const sessionId = sessionOf(tab)
      if (!sessionId) continue
      if (isOffline(known.get(key)) && !isOffline(status)) {
        closeQuestion(id) // which asked for a password
        returns?.(id)
      }
      if (status === "connecting" && !connecting.has(key))
        connecting.set(key, followConnection(tab, sessionId, connectAsOf(tab)))
      if (status === "error" && metadata.wanted && !known.has(key)) askAgain(id, sessionId)
      known.set(key, status)
    }
    for (const key of known.keys()) if (!ours.has(key)) known.delete(key)
    for (const [key, stop] of connecting) {
      const tab = ours.get(key)
      if (tab?.status === "connecting") continue
      connecting.delete(key)
      if (tab) ended(tab, sessionOf(tab)!)
      stop()
    }
  }
  const stop = watch(useWorkspace, update)
  return () => {
    stop()
    kinds.delete(kind)
    connecting.forEach((stop) => stop())
  }
}
