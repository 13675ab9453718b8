import { type ForwardSpec, type JumpProgress, call } from "../../backend"
import { Question } from "../../ui/Question"
import { closeQuestion, openQuestion } from "../../ui/questions"
import { SecurityKeyWish } from "../../vault/keys/SecurityKeyWish"
import { useHosts } from "../../vault/hosts/store"
import { KeyGone } from "../connecting/KeyGone"
import { SignIn } from "../connecting/SignIn"
import { cancelConnecting, followConnection, useProgress } from "../connecting/connections"
import { type Gone, type Secret, keyGone, missingSecret, sayGone } from "../connecting/secrets"

export interface Start {
  hostId: string
  forwards: ForwardSpec[]
  /** Of a terminal that they are to end with. */
  sessionId?: string
  /** Where to ask what the connection needs: see `OpenQuestion`. */
  place: string
}

/** Starts forwards beside those of their host that run already, and connects the host, with the user's help. Tells which
 *  ports couldn't be had. */
export async function start(wish: Start) {
  const { hostId, place, ...rest } = wish
  const connectionId = crypto.randomUUID()
  const stops = [followConnection({ id: place, hostId }, connectionId), showWishes(wish, connectionId)]
  const end = () => stops.splice(0).forEach((stop) => stop())
  try {
    const { failed } = await call("tunnel_start", { input: { hostEntryId: hostId, connectionId, ...rest } })
    return failed
  } catch (reason) {
    end()
    const gone = keyGone(hostId, String(reason))
    if (gone) {
      tellGone(gone, place)
      throw sayGone(gone)
    }
    const { steps = [], wanted = null } = useProgress.getState()[connectionId] ?? {}
    const secret = wanted && missingSecret(wanted)
    if (!secret || !(await askFor(secret, steps, place))) throw reason
    return start(wish)
  } finally {
    end()
  }
}

function tellGone(gone: Gone, place: string) {
  const id = crypto.randomUUID()
  const giveUp = () => closeQuestion(id)
  openQuestion({ id, place, show: (here) => <KeyGone {...{ ...gone, giveUp, here }} /> })
}

/** Asks for a password or a passphrase. Says whether there is one now. */
const askFor = (secret: Secret, steps: readonly JumpProgress[], place: string) =>
  new Promise<boolean>((resolve) => {
    const id = crypto.randomUUID()
    const answer = (given: boolean) => {
      closeQuestion(id)
      resolve(given)
    }
    openQuestion({
      id,
      place,
      show: (here) => (
        <SignIn
          secret={secret}
          steps={steps}
          connect={async () => answer(true)}
          giveUp={() => answer(false)}
          here={here}
        />
      ),
    })
  })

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
