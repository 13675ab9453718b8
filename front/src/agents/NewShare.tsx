import { Panel } from "../ui/Panel"
import { FindLine } from "../vault/hosts/FindLine"
import { idOf } from "../vault/hosts/tree"
import type { Target } from "./shares"

/** Whoever has chosen is past this question. */
const choose = () => {
  throw "Choose a host or a folder."
}

/** Asks what to share. */
export function NewShare({ chosen, close }: { chosen: (target: Target) => void; close: () => void }) {
  return (
    <Panel title="Share" close={close} main={{ label: "Next", act: choose }}>
      <FindLine
        autoFocus
        label="Host or folder"
        placeholder="Find a host or a folder"
        offers={() => true}
        choose={(line) => chosen({ kind: line.kind, id: idOf(line) })}
      />
      <p className="quiet">
        Every agent that has a key may use what is shared, in the way that you say next.
      </p>
    </Panel>
  )
}
