import { call } from "../backend"
import { Sheet } from "./Sheet"
import { useVaultOf } from "./store"

interface RecoveryWordsProps {
  words: string
  /** Whose vault they open. */
  userId: string
  done: (kept: boolean) => Promise<void>
}

/** The words that open a vault when nothing else does. They are shown this once. */
export function RecoveryWords({ words, userId, done }: RecoveryWordsProps) {
  const vault = useVaultOf(userId)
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
        {vault?.hasPassword
          ? "If you lose your password"
          : "This computer opens the vault by itself. If it can’t any more"}
        , only these 24 words open the vault. Keep them outside this computer: they aren’t shown again.
      </p>
      <ol className="recovery-words" aria-label="Recovery words">
        {words.split(" ").map((word, index) => (
          <li key={index}>{word}</li>
        ))}
      </ol>
    </Sheet>
  )
}
