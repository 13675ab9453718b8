import { call } from "../backend"
import { Sheet } from "./Sheet"

/** The words that open a vault whose password is lost. They are shown this once. */
export function RecoveryWords({ words, done }: { words: string; done: (kept: boolean) => Promise<void> }) {
  return (
    <Sheet
      wide
      once
      title="Recovery words"
      main={{ label: "I have kept them", act: () => done(true) }}
      others={[{ label: "Copy", act: () => call("clipboard-manager.write_secret", { text: words }) }]}
      apart={{ label: "Not now", act: () => done(false) }}
    >
      <p className="quiet">
        If you lose your password, only these 24 words open the vault. Keep them outside this computer: they
        aren’t shown again.
      </p>
      <ol className="recovery-words" aria-label="Recovery words">
        {words.split(" ").map((word, index) => (
          <li key={index}>{word}</li>
        ))}
      </ol>
    </Sheet>
  )
}
