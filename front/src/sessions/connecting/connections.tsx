import { create } from "zustand"

import {
  type AcceptedKey,
  type ErrorKind,
  type JumpProgress,
  type SecretWanted,
  type SessionState,
  type SessionTab,
  call,
  on,
} from "../../backend"
import type { Action } from "../../ui/actions"
import { type OpenQuestion, closeQuestion, openQuestion, useQuestions } from "../../ui/questions"
import { until, watch } from "../../ui/stores"
import { keepHostKey, keepHostSignInKey, useHosts } from "../../vault/hosts/store"
import { reasonOf } from "../../ui/text"
import { noteHostKey } from "../../vault/hosts/hostKeys"
import { useKeys } from "../../vault/keys/store"
import { type Wish, hearSecurityKey } from "../../vault/keys/securityKey"
import { editHost } from "../../vault/goHome"
import { showPane } from "../../workspace/paneInUse"
import { changeTab, openTab, panesHere, tabNow, told, useWorkspace } from "../../workspace/workspace"
import { terminalOn } from "../terminal/terminalOn"
import { ConnectAsQuestion, askConnectAs } from "./ConnectAsQuestion"
import { HostKey } from "./HostKey"
import { KeyGone } from "./KeyGone"
import { SignIn } from "./SignIn"
import { type ConnectAs, asSaved, connectAsOf } from "./connectAs"
import { keyGone, missingSecret, sayGone, sayUngiven, secretAccepted } from "./secrets"
import { jumpHostsOf } from "./jumpHosts"

/** The progress of a connection that is being opened. */
interface Progress {
  /** When it began, as `performance.now()` gives it. */
  since: number
  steps: readonly JumpProgress[]
  wish: Wish | null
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
export const signedIn = (connectionId: string, hostId: string) =>
  secretAccepted(hostId, useProgress.getState()[connectionId]?.since ?? 0)

/** A connection that failed. */
interface Refusal {
  connectionId: string
  hostId: string
  /** The back end's error message. */
  why: string
  kind: ErrorKind
  /** The secret that was missing or rejected. If this isn't set, the one that the connection reported is used. */
  wanted?: SecretWanted | null
  /** The id and place of the question that is opened: see `OpenQuestion`. */
  id: string
  place: string
  /** The user's choices for this connection. `connect` receives the new ones. */
  chosen?: ConnectAs
  connect: (chosen?: ConnectAs) => unknown
  /** Called when no input from the user would help, or the user cancels. Receives the reason to show. */
  giveUp: (why: string) => unknown
}

/** Asks for whatever was missing: a secret, or another identity. Calls `giveUp` if no question would help. */
export function askWhatHelps(refusal: Refusal) {
  const { connectionId, hostId, why, kind, id, place, chosen = asSaved, connect, giveUp } = refusal
  const ask = (show: OpenQuestion["show"]) => openQuestion({ id, place, show })
  const closing = (then: () => unknown) => () => {
    closeQuestion(id)
    return then()
  }
  const gone = keyGone(hostId, kind, chosen)
  const isChosen = !!gone && gone.host.id in chosen.identities
  if (isChosen || kind === "identityNeeded") {
    const reason = isChosen ? sayGone(gone) : reasonOf(why)
    const close = closing(() => giveUp(reason))
    const connectAs = (chosen: ConnectAs) => closing(() => connect(chosen))()
    return ask((here) => (
      <ConnectAsQuestion {...{ pane: place, hostId, chosen, close, here, why: reason }} connect={connectAs} />
    ))
  }
  if (gone)
    return ask((here) => (
      <KeyGone {...{ ...gone, pane: place, here }} giveUp={closing(() => giveUp(sayGone(gone)))} />
    ))
  const { steps, wanted } = { steps: [], ...useProgress.getState()[connectionId], ...refusal }
  const secret = wanted && missingSecret(wanted, chosen)
  if (!secret) return giveUp(why)
  const cancel = closing(() => giveUp(sayUngiven(why, kind)))
  ask((here) => (
    <SignIn {...{ pane: place, secret, steps, here }} connect={closing(() => connect())} giveUp={cancel} />
  ))
}

/** Shows the progress and the questions of a connection until the returned function is called. */
export function followConnection({ id: pane, hostId }: Pick<SessionTab, "id" | "hostId">, sessionId: string) {
  const progress = (news: (before: Progress) => Partial<Progress>) =>
    useProgress.setState((all) => {
      const before = all[sessionId] ?? { since: performance.now(), steps: [], wish: null, wanted: null }
      return { [sessionId]: { ...before, ...news(before) } }
    })
  progress(() => ({}))
  const hosts = [...jumpHostsOf(hostId!, useHosts.getState().hosts), hostId!]
  const accepted = new Map<string, AcceptedKey>()
  const accept = (key: AcceptedKey) => {
    accepted.set(key.hostId, key)
    if (!key.wasStored) keepHostKey(key.hostId, key.fingerprint)
  }
  const stops = [
    on("ssh-jump-progress", (step) => {
      if (step.connectionId !== sessionId) return
      closeQuestion(sessionId)
      if (step.stage === "signedIn") signedIn(sessionId, step.hostId)
      progress(({ steps }) => ({ steps: [...steps, step] }))
    }),
    on(`ssh-fingerprint-mismatch-${sessionId}`, (question) => {
      // The next question may already be open when this answer returns.
      const answered = () => useQuestions.getState().questions.includes(asked) && closeQuestion(sessionId)
      const asked: OpenQuestion = {
        id: sessionId,
        place: pane,
        show: (here) => <HostKey {...{ question, pane, here, answered }} />,
      }
      openQuestion(asked)
    }),
    on("ssh-secret-wanted", (wanted) => wanted.connectionId === sessionId && progress(() => ({ wanted }))),
    hearSecurityKey([sessionId], (wish) => progress(() => ({ wish }))),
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
    closeQuestion(sessionId)
    useProgress.setState(({ [sessionId]: _over, ...others }) => others, true)
  }
}

const isLoaded = ({ loading }: { loading: boolean }) => !loading

/** A kind of pane that connects to hosts. */
interface Kind {
  sessionOf: (tab: SessionTab) => string | null
  connect: (pane: string) => Promise<unknown>
  connected?: (pane: string) => void
  /** Called when connecting failed and no input from the user would help. */
  failed: (pane: string, why: string) => void
}

const kinds = new Set<Kind>()

/** Returns the disconnected panes of this window, with the function that reconnects each. */
const waysBack = (state: SessionState) =>
  panesHere(state).flatMap((tab) => {
    const kind = tab.status === "error" && [...kinds].find(({ sessionOf }) => sessionOf(tab))
    return kind ? [{ pane: tab.id, connect: () => kind.connect(tab.id) }] : []
  })

/** Reconnects a pane. New choices are saved with its tab first. */
async function connectPane(pane: string, connect: (pane: string) => unknown, chosen?: ConnectAs) {
  if (chosen) {
    const connectAs = JSON.stringify(chosen)
    await changeTab(pane, { metadata: { connectAs } })
    await told(({ tabs }) => !tabs[pane] || tabs[pane].metadata.connectAs === connectAs)
  }
  await connect(pane)
}

/** Returns what may help a disconnected pane besides retrying. */
export function useOtherWays(tab: SessionTab, failed: boolean): Action[] {
  const { id, hostId, status, type, metadata } = tab
  const several = useWorkspace((state) => waysBack(state).length > 1)
  const all = () => waysBack(useWorkspace.getState())
  const reconnect = () =>
    all()
      .find(({ pane }) => pane === id)
      ?.connect()
  const saved = async () => {
    if (!tabNow(id)) return
    await showPane(id)
    await reconnect()
  }
  const edit = { label: "Edit host", act: () => editHost(hostId!, saved) }
  const chosen = connectAsOf(tab)
  const connectAs = {
    label: "Connect as…",
    act: () =>
      askConnectAs({
        hostId: hostId!,
        place: id,
        chosen,
        isTerminal: type === "ssh",
        connect: (chosen) => connectPane(id, reconnect, chosen),
      }),
  }
  const mayConnectAs = metadata.connectAs || metadata.errorKind === "identityNeeded"
  const hosts = useHosts(({ hosts }) => hosts)
  const way = hostId ? [...jumpHostsOf(hostId, hosts), hostId] : []
  // Only terminals can wait for a touch of a security key. File panes then share the terminal's connection.
  const needsTouch = (host: string) => hosts.get(host)?.authType === "fido2Key" && !chosen.identities[host]
  const needsTerminal = type !== "ssh" && way.some(needsTouch)
  const terminal = {
    label: "Open terminal",
    async act() {
      const opened = await openTab(terminalOn(hostId!, chosen))
      await told(({ tabs }) => tabs[opened]?.status !== "connecting")
      if (tabNow(opened)?.status === "connected") await reconnect()
    },
  }
  const connectAll = { label: "Reconnect all", act: () => all().forEach(({ connect }) => connect()) }
  return [
    ...(failed && hostId ? [edit] : []),
    ...(failed && hostId && mayConnectAs ? [connectAs] : []),
    ...(failed && needsTerminal ? [terminal] : []),
    ...(several && status === "error" ? [connectAll] : []),
  ]
}

/** Follows the connections of this window's panes of one kind until the returned function is called. */
export function followConnections(kind: Kind) {
  const { sessionOf, connect, connected, failed } = kind
  kinds.add(kind)
  const followed = new Map<string, () => void>()
  /** The sessions that this page has seen. When it first sees one that has failed for a missing secret, it asks for
   *  that secret again. */
  const known = new Set<string>()
  const refused = (tab: SessionTab, connectionId: string, wanted: SecretWanted | null) => {
    const { id: pane, hostId, metadata } = tab
    // Stored with the tab, so that the page that shows it next can ask too.
    const keep = (wanted: SecretWanted | null) =>
      changeTab(pane, { metadata: { wanted: wanted && JSON.stringify(wanted) } })
    keep(wanted)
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
  const askAgain = async (pane: string, sessionId: string) => {
    await Promise.all([until(useHosts, isLoaded), until(useKeys, isLoaded)])
    const tab = tabNow(pane)
    if (tab?.metadata.wanted && sessionOf(tab) === sessionId)
      refused(tab, sessionId, JSON.parse(tab.metadata.wanted) as SecretWanted)
  }
  const look = (state: SessionState) => {
    const ours = panesHere(state)
    for (const tab of ours) {
      const sessionId = sessionOf(tab)
      if (!sessionId) continue
      if (tab.status === "connecting" && !followed.has(sessionId))
        followed.set(sessionId, followConnection(tab, sessionId))
      if (tab.status === "error" && tab.metadata.wanted && !known.has(sessionId)) askAgain(tab.id, sessionId)
      known.add(sessionId)
    }
    for (const sessionId of known)
      if (!ours.some((tab) => sessionOf(tab) === sessionId)) known.delete(sessionId)
    for (const [sessionId, stop] of followed) {
      const tab = ours.find((tab) => sessionOf(tab) === sessionId)
      if (tab?.status === "connecting") continue
      followed.delete(sessionId)
      if (tab?.status === "connected") {
        signedIn(sessionId, tab.hostId!)
        connected?.(tab.id)
      }
      if (tab?.status === "error") refused(tab, sessionId, useProgress.getState()[sessionId]?.wanted ?? null)
      stop()
    }
  }
  const stop = watch(useWorkspace, look)
  return () => {
    stop()
    kinds.delete(kind)
    followed.forEach((stop) => stop())
  }
}
