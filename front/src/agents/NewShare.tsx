import { Panel } from "../ui/Panel"
import { FindLine } from "../vault/hosts/FindLine"
import { idOf } from "../vault/hosts/tree"
import type { Target } from "./shares"

/** "Next" is only pressed if nothing was chosen: choosing an entry leads to the next panel immediately. */
const choose = () => {
  throw "Choose a host or folder."
}

/** Asks for the host or folder to share. */
export function NewShare({ chosen, close }: { chosen: (target: Target) => void; close: () => void }) {
  return (
    <Panel title="Share with AI agents" close={close} main={{ label: "Next", act: choose }}>
      <FindLine
        autoFocus
        label="Host or folder"
        placeholder="Find a host or folder"
        offers={() => true}
        choose={(line) => chosen({ kind: line.kind, id: idOf(line) })}
      />
      <p className="quiet">Any agent with an access key can use what you share. You set the limits next.</p>
    </Panel>
  )
}
