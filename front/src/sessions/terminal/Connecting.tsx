import type { SessionTab } from "../../backend"
import { useQuestions } from "../../ui/questions"
import { plain } from "../../ui/text"
import { useAction } from "../../ui/useAction"
import { SecurityKeyWish } from "../../vault/keys/SecurityKeyWish"
import { Way } from "./Way"
import { useNotices } from "./notices"
import { cancelConnecting, useProgress } from "./terminals"

/** How far the way to the host is. Who connects again sees that in the terminal's lines, but for what is wanted. */
export function Connecting({ tab: { id, title, sshSessionId } }: { tab: SessionTab }) {
  const progress = useProgress((all) => all[sshSessionId ?? ""])
  const again = useNotices((all) => !!all[id]?.length)
  const asked = useQuestions(({ questions }) => questions.some(({ place }) => place === id))
  const { run, error } = useAction()
  if (asked || (again && !progress?.wish)) return null
  return (
    <div className="connecting" data-slow={!progress?.wish}>
      <section className="question" aria-live="polite">
        <h1>Connecting to {plain(title)}</h1>
        <Way steps={progress?.steps ?? []} />
        {progress?.wish && <SecurityKeyWish wish={progress.wish} />}
        {error && <p role="alert">{error}</p>}
        <div className="buttons">
          <small className="apart">Escape cancels</small>
          <button onClick={() => run(() => cancelConnecting(sshSessionId!))}>Cancel</button>
        </div>
      </section>
    </div>
  )
}
