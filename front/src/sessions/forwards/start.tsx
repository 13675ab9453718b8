import { type FailedForward, type ForwardSpec, call, kindOf } from "../../backend"
import { Question } from "../../ui/Question"
import { closeQuestion, openQuestion } from "../../ui/questions"
import { SecurityKeyWish } from "../../vault/keys/SecurityKeyWish"
import { useHosts } from "../../vault/hosts/store"
import { type ConnectAs, asSaved, overridesFor } from "../connecting/connectAs"
import {
  askWhatHelps,
  cancelConnecting,
  followConnection,
  signedIn,
  useProgress,
} from "../connecting/connections"

export interface Start {
  hostId: string
  forwards: ForwardSpec[]
  /** Of a terminal that they are to end with. */
  sessionId?: string
  /** Where to ask what the connection needs: see `OpenQuestion`. */
  place: string
  /** Whom to sign in as. */
  chosen?: ConnectAs
}

/** Starts forwards beside those of their host that run already, and connects the host, with the user's help. Tells which
 *  ports couldn't be had. */
export async function start(wish: Start): Promise<FailedForward[]> {
  const { hostId, place, chosen = asSaved, ...rest } = wish
  const connectionId = crypto.randomUUID()
  const stops = [followConnection({ id: place, hostId }, connectionId), showWishes(wish, connectionId)]
  try {
    const input = { hostEntryId: hostId, connectionId, ...overridesFor(hostId, chosen), ...rest }
    const { failed } = await call("tunnel_start", { input })
    signedIn(connectionId, hostId)
    return failed
  } catch (reason) {
    // What it asks stays, though nobody follows the connection any more.
    return new Promise((resolve, giveUp) =>
      askWhatHelps({
        connectionId,
        hostId,
        why: String(reason),
        kind: kindOf(reason),
        id: `${connectionId}-refused`,
        place,
        chosen,
        connect: (now = chosen) => resolve(start({ ...wish, chosen: now })),
        giveUp,
      }),
    )
  } finally {
    stops.forEach((stop) => stop())
  }
}

/** Shows what a security key waits for. */
function showWishes({ hostId, place }: Start, connectionId: string) {
  const id = `${connectionId}-key`
  const name = useHosts.getState().hosts.get(hostId)?.name
  const stop = useProgress.subscribe((all) => {
    const wish = all[connectionId]?.wish
    if (!wish) return closeQuestion(id)
    openQuestion({
      id,
      place,
      show: (here) => (
        <Question
          title={`Connecting to ${name}`}
          state="asks"
          here={here}
          cameByItself
          main={{ label: "Cancel", keys: "Escape", act: () => cancelConnecting(connectionId) }}
        >
          <SecurityKeyWish wish={wish} />
        </Question>
      ),
    })
  })
  return () => {
    stop()
    closeQuestion(id)
  }
}
