import { Sheet } from "./Sheet"
import { start, startOver } from "./store"

/** Shown when the keyring responds but doesn't have the key: it was reset, or another keyring was used before. */
export const LostKey = () => (
  <Sheet
    title="Your desktop’s keyring doesn’t have the key to your vaults"
    main={{ label: "Try again", act: start }}
    apart={{ label: "Start over", act: startOver }}
  >
    <p className="quiet">
      It may have been reset, or vostel used another keyring before. If so, open that one and try again. Your
      vaults are still on this computer.
    </p>
  </Sheet>
)
