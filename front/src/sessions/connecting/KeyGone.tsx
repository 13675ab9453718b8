import { Question } from "../../ui/Question"
import { editHost } from "../../vault/goHome"
import { ForAgent } from "./ForAgent"
import type { Gone } from "./secrets"

interface KeyGoneProps extends Gone {
  pane: string
  giveUp: () => void
  here: boolean
}

/** A host can't let anybody in, as what it was signed in to with is no longer in the vault. */
export function KeyGone({ pane, host, what, giveUp, here }: KeyGoneProps) {
  const choose = () => {
    giveUp() // the pane then offers to connect again
    return editHost(host.id)
  }
  return (
    <Question
      title={`The ${what} for ${host.name} is missing`}
      state="asks"
      here={here}
      cameByItself
      main={{ label: "Choose another", act: choose }}
      others={[{ label: "Cancel", keys: "Escape", act: giveUp }]}
    >
      <ForAgent pane={pane} />
      <p className="quiet">It’s no longer in the vault. Choose another way to sign in to this host.</p>
    </Question>
  )
}
