import { Question } from "../../ui/Question"
import { editHost } from "../../vault/home"
import { ForAgent } from "./ForAgent"
import type { Gone } from "./secrets"

interface KeyGoneProps extends Gone {
  pane: string
  giveUp: () => void
}

/** Tells the user that a host can't be used because its key or identity isn't in the vault. */
export function KeyGone({ pane, host, what, giveUp }: KeyGoneProps) {
  const choose = () => {
    giveUp() // the pane then offers to reconnect
    return editHost(host.id)
  }
  return (
    <Question
      title={`The ${what} for ${host.name} is missing`}
      state="asks"
      cameByItself
      main={{ label: "Choose another", act: choose }}
      others={[{ label: "Cancel", keys: "Escape", act: giveUp }]}
    >
      <ForAgent pane={pane} />
      <p className="quiet">It isn’t in the vault. Choose another way to sign in to this host.</p>
    </Question>
  )
}
