import { type FailedForward, type ForwardSpec, call, kindOf } from "../../backend"
import { Question } from "../../ui/Question"
import { closeQuestion, openQuestion } from "../../ui/questions"
import { SecurityKeyPrompt } from "../../vault/keys/SecurityKeyPrompt"
import { useHosts } from "../../vault/hosts/store"
import { type ConnectAs, asSaved, overridesFor } from "../connecting/connectAs"
import { askWhatHelps } from "../connecting/askWhatHelps"
import { cancelConnecting, followConnection, signedIn, useProgress } from "../connecting/connection"
import { Messages } from "../connecting/Way"

export interface Start {
  hostId: string
  forwards: ForwardSpec[]
  /** The terminal session that the forwards end with. */
  sessionId?: string
  /** Where to show the questions of the connection: see `OpenQuestion`. */
  place: string
  /** The identities to sign in with. */
  chosen?: ConnectAs
}

/** Starts forwards, and connects their host if necessary. Other forwards of the host keep running. Returns those whose
 *  ports couldn't be opened. */
export async function start(wanted: Start): Promise<FailedForward[]> {
  const { hostId, place, chosen = asSaved, ...rest } = wanted
  const connectionId = crypto.randomUUID()
  const stops = [
    followConnection({ id: place, hostId }, connectionId, chosen),
    showRequests(wanted, connectionId),
  ]
  try {
    const input = { hostEntryId: hostId, connectionId, ...overridesFor(hostId, chosen), ...rest }
    const { failed } = await call("tunnel_start", { input })
    signedIn(connectionId, hostId)
    return failed
  } catch (reason) {
    // This question stays open after the connection's own questions have been closed.
    return new Promise((resolve, giveUp) =>
      askWhatHelps({
        connectionId,
        hostId,
        why: String(reason),
        kind: kindOf(reason),
        id: `${connectionId}-refused`,
        place,
        chosen,
        connect: (now = chosen) => resolve(start({ ...wanted, chosen: now })),
        giveUp,
      }).then(() => giveUp(String(reason))),
    )
  } finally {
    stops.forEach((stop) => stop())
  }
}

/** How long a host's messages stay hidden: most hosts that send one accept the user at once. */
const messageDelay = 1000

/** Shows when a security key is waiting for a touch, or the host for what it has told the user to do. */
function showRequests({ hostId, place }: Start, connectionId: string) {
  const id = `${connectionId}-request`
  const name = useHosts.getState().hosts.get(hostId)?.name
  let timer = 0
  const requests = () => {
    const { prompt, messages = [] } = useProgress.getState()[connectionId] ?? {}
    // A question of its own shows them if the host waits for its answer.
    return { prompt, messages: messages.at(-1)?.questionId ? [] : messages }
  }
  const show = () => {
    clearTimeout(timer)
    const { prompt, messages } = requests()
    if (!prompt && !messages.length) return closeQuestion(id)
    openQuestion({
      id,
      place,
      show: () => (
        <Question
          title={`Connecting to ${name}`}
          state="asks"
          cameByItself
          main={{ label: "Cancel", keys: "Escape", act: () => cancelConnecting(connectionId) }}
        >
          <Messages messages={messages} />
          {prompt && <SecurityKeyPrompt prompt={prompt} />}
        </Question>
      ),
    })
  }
  const stop = useProgress.subscribe(() => {
    const { prompt, messages } = requests()
    clearTimeout(timer)
    if (messages.length && !prompt) timer = window.setTimeout(show, messageDelay)
    else show()
  })
  return () => {
    stop()
    clearTimeout(timer)
    closeQuestion(id)
  }
}
