import type { ErrorKind, SecretWanted } from "../../backend"
import { type OpenQuestion, closeQuestion, openQuestion } from "../../ui/questions"
import { plain, reasonOf } from "../../ui/text"
import { hostDeleted, useHosts } from "../../vault/hosts/store"
import { ConnectAsQuestion } from "./ConnectAsQuestion"
import { KeyGone } from "./KeyGone"
import { SignIn } from "./SignIn"
import { type ConnectAs, asSaved } from "./connectAs"
import { useProgress } from "./connection"
import { awaitSecret, forgetSecret, keyGone, missingSecret, sayGone, sayUngiven } from "./secrets"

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

/** Asks for whatever was missing: a secret, or another identity. Calls `giveUp` if no question would help. Resolves once
 *  the question has closed, which happens without an answer if its pane leaves this window. */
export async function askWhatHelps(refusal: Refusal): Promise<void> {
  const { connectionId, hostId, why, kind, id, place, chosen = asSaved, connect, giveUp } = refusal
  const ask = (show: OpenQuestion["show"]) => openQuestion({ id, place, show })
  const closing = (then: () => unknown) => () => {
    closeQuestion(id)
    return then()
  }
  const { hosts, unreadable, loading, error } = useHosts.getState()
  if (!hosts.has(hostId) && !loading && !error && !unreadable.length) return void giveUp(hostDeleted)
  const gone = keyGone(hostId, kind, chosen)
  const isChosen = !!gone && gone.host.id in chosen.identities
  if (isChosen || kind === "identityNeeded") {
    const reason = isChosen ? sayGone(gone) : reasonOf(why)
    const close = closing(() => giveUp(reason))
    const connectAs = (chosen: ConnectAs) => closing(() => connect(chosen))()
    return ask(() => (
      <ConnectAsQuestion {...{ pane: place, hostId, chosen, close, why: reason }} connect={connectAs} />
    ))
  }
  if (gone)
    return ask(() => <KeyGone {...{ ...gone, pane: place }} giveUp={closing(() => giveUp(sayGone(gone)))} />)
  const { steps, wanted, since } = {
    steps: [],
    since: 0,
    ...useProgress.getState()[connectionId],
    ...refusal,
  }
  const needsKey = wanted?.secret === "key" && hosts.get(wanted.hostId)
  if (needsKey) {
    // Otherwise the password would be saved once the key has been accepted.
    const useless = missingSecret({ ...wanted, secret: "password" }, chosen)
    if (useless) await forgetSecret(useless)
    return void giveUp(`${plain(needsKey.name)} requires a key. Edit the host to choose one.`)
  }
  const secret = wanted && missingSecret(wanted, chosen)
  if (!secret) return void giveUp(why)
  // A jump host has accepted the same identity's password, which this connection didn't have yet.
  if (since && secret.given! > since) return void connect()
  const cancel = closing(async () => {
    await forgetSecret(secret)
    await giveUp(sayUngiven(why, kind))
  })
  const again = closing(() => connect())
  const stop = awaitSecret(secret, again)
  await ask(() => (
    <SignIn
      {...{ pane: place, secret, steps, message: wanted.message, notice: wanted.notice }}
      connect={again}
      giveUp={cancel}
    />
  ))
  stop()
}
