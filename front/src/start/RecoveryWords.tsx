import { call } from "../backend"
import { useAction } from "../ui/useAction"

/** The words that open a vault whose password is lost. They are shown this once. */
export function RecoveryWords({ words, done }: { words: string; done: (kept: boolean) => Promise<void> }) {
  const { run, error } = useAction(done)
  const copy = useAction(() => call("clipboard-manager.write_text", { text: words }))

  return (
    <section className="wide">
      <h1>Recovery words</h1>
      <p className="quiet">
        If you lose your password, only these 24 words open the vault. Keep them outside this computer: they
        aren't shown again.
      </p>
      <ol className="recovery-words" aria-label="Recovery words">
        {words.split(" ").map((word, index) => (
          <li key={index}>{word}</li>
        ))}
      </ol>
      {(error || copy.error) && <p role="alert">{error || copy.error}</p>}
      <div className="form-actions">
        <button className="primary" autoFocus onClick={() => run(true)}>
          I have kept them
        </button>
        <button onClick={() => copy.run()}>Copy</button>
        <button className="plain" onClick={() => run(false)}>
          Not now
        </button>
      </div>
    </section>
  )
}
