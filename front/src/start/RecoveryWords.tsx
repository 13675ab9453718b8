import { type KeyboardEvent, useState } from "react"

import { call } from "../backend"
import { ownsKeyboard } from "../ui/keyboard"
import { Sheet } from "./Sheet"
import { useVaultOf } from "./store"

interface RecoveryWordsProps {
  words: string
  /** The vault that they open. */
  userId: string
  done: (isSaved: boolean) => Promise<void>
}

/** Goes from word to word with the arrow keys, for those who hear them one by one. */
function readNext(event: KeyboardEvent<HTMLElement>) {
  const step = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }[event.key]
  if (!step) return
  event.preventDefault()
  const words = [...event.currentTarget.querySelectorAll("li")]
  words[words.indexOf(event.target as HTMLLIElement) + step]?.focus()
}

/** Shows the recovery key, which opens a vault when nothing else does. It can't be shown again. */
export function RecoveryWords({ words, userId, done }: RecoveryWordsProps) {
  const vault = useVaultOf(userId)
  const [copied, setCopied] = useState(false)
  const copy = async () => {
    await call("clipboard-manager.write_secret", { text: words })
    setCopied(true)
  }
  return (
    <Sheet
      wide
      once
      aside
      title="Recovery key"
      main={{ label: "I’ve saved it", act: () => done(true) }}
      others={[{ label: copied ? "Copied" : "Copy", act: copy }]}
      apart={{ label: "Later", act: () => done(false) }}
    >
      <p className="quiet">
        {vault?.hasPassword
          ? "If you forget your password, these 24 words are the only way to open the vault."
          : "If you set a password later and forget it, these 24 words open the vault on this computer."}{" "}
        They don’t help if the computer is lost or its keyring is reset: only a backup does. Keep them
        somewhere other than this computer. They won’t be shown again. Later, you can create a new key in
        Settings.
      </p>
      {/* The focus is here, so that one Enter too many doesn't close the page. */}
      <ol
        className="recovery-words"
        role="listbox"
        aria-label="Recovery key"
        tabIndex={0}
        onKeyDown={readNext}
        {...ownsKeyboard}
      >
        {words.split(" ").map((word, index) => (
          <li key={index} role="option" tabIndex={-1} aria-label={`${index + 1} ${word}`}>
            {word}
          </li>
        ))}
      </ol>
    </Sheet>
  )
}
