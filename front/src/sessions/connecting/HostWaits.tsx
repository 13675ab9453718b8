import type { HostMessage } from "../../backend"
import { Question } from "../../ui/Question"
import { ForAgent } from "./ForAgent"
import { Messages } from "./Way"

interface HostWaitsProps {
  pane: string
  /** What the host has said, its request last. */
  messages: readonly HostMessage[]
  answer: (accept: boolean) => unknown
  giveUp: () => unknown
}

/** Asks whether to send Enter to a host that waits for it, in most cases after a link has been opened. */
export const HostWaits = ({ pane, messages, answer, giveUp }: HostWaitsProps) => (
  <Question
    title={`Send Enter to ${messages.at(-1)!.hostName}?`}
    state="asks"
    cameByItself
    main={{ label: "Send Enter", act: () => answer(true) }}
    others={[{ label: "Cancel", keys: "Escape", act: giveUp }]}
  >
    <ForAgent pane={pane} />
    <Messages messages={messages} />
  </Question>
)
