import { type CSSProperties, useState } from "react"

import { useQuestions } from "../../ui/questions"
import { plain } from "../../ui/text"
import { useAction } from "../../ui/useAction"
import { SecurityKeyPrompt } from "../../vault/keys/SecurityKeyPrompt"
import { ForAgent } from "./ForAgent"
import { Messages, Way } from "./Way"
import { cancelConnecting, useProgress } from "./connection"
import "./Connecting.css"

interface ConnectingProps {
  pane: string
  /** The host's name. */
  title: string
  sessionId: string | null
  /** Whether the pane already says that it's reconnecting. Then only requests and messages to the user are shown. */
  again: boolean
}

/** Shows the progress of a connection. */
export function Connecting({ pane, title, sessionId, again }: ConnectingProps) {
  const progress = useProgress((all) => all[sessionId ?? ""])
  const [waited] = useState(() => (progress ? performance.now() - progress.since : 0))
  const asked = useQuestions(({ questions }) => questions.some(({ place }) => place === pane))
  const { run, error } = useAction()
  const { prompt, messages = [] } = progress ?? {}
  if (asked || (again && !prompt && !messages.length)) return null
  return (
    <div className="connecting" data-slow={!prompt} style={{ "--waited": `${waited}ms` } as CSSProperties}>
      <section className="question" aria-live="polite">
        <h1>Connecting to {plain(title)}…</h1>
        <ForAgent pane={pane} />
        <Way steps={progress?.steps ?? []} />
        <Messages messages={messages} />
        {progress?.decrypts && <p className="quiet">Decrypting the key…</p>}
        {prompt && <SecurityKeyPrompt prompt={prompt} />}
        {error && <p role="alert">{error}</p>}
        <div className="buttons">
          <small className="apart">Press Esc to cancel</small>
          <button onClick={() => run(() => cancelConnecting(sessionId!))}>Cancel</button>
        </div>
      </section>
    </div>
  )
}
