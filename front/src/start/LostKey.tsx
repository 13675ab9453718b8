import { Sheet } from "./Sheet"
import { start, startOver } from "./store"

/** The keyring responds, but the key in it is missing: it was reset, or it's not the one that was used before. */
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
