import { useContext } from "react"

import { PanelInputContext } from "../../ui/pagePanel"
import { plain } from "../../ui/text"
import { FindLine } from "./FindLine"
import { distinctName } from "./distinctName"
import { useHosts } from "./store"

interface JumpHostsProps {
  value: string[]
  change: (ids: string[]) => void
  /** The host that is reached through them. */
  target: string | null
  /** That host's folder. */
  folderId: string | null
}

/** The jump hosts, in the order in which they are connected to. */
export function JumpHosts({ value, change, target, folderId }: JumpHostsProps) {
  const vault = useHosts()
  const input = useContext(PanelInputContext)!
  const remove = (id: string) => {
    input.change()
    change(value.filter((other) => other !== id))
  }
  const nameOf = (id: string) => plain(distinctName(id, vault) ?? "deleted host")
  return (
    <>
      {value.map((id, index) => (
        <div key={id} className="jump-host">
          {index + 1}. {nameOf(id)}
          <button
            type="button"
            className="plain"
            aria-label={`Remove jump host ${nameOf(id)}`}
            onClick={() => remove(id)}
          >
            ×
          </button>
        </div>
      ))}
      <FindLine
        label="Jump hosts"
        placeholder={value.length ? "Add another" : "None"}
        offers={(line) => line.kind === "host" && line.host.id !== target && !value.includes(line.host.id)}
        near={folderId}
        choose={(line) => line.kind === "host" && change([...value, line.host.id])}
      />
    </>
  )
}
