import { useMemo, useState } from "react"

import type { ForwardSpec } from "../../backend"
import { PanelInputContext, pagePanel } from "../../ui/pagePanel"
import { useCursor } from "../../ui/useCursor"
import { useHosts } from "../../vault/hosts/store"
import { ForwardEditor } from "./ForwardEditor"
import { ForwardList } from "./ForwardList"
import { linesOf } from "./lines"
import { forwardKey, useForwards } from "./store"

/** The forward that the panel edits, or the host for a new one. */
interface Editing {
  hostId: string
  spec?: ForwardSpec
}

const panel = pagePanel<Editing>("Forwards")

/** Lists the port forwards of all hosts. */
export function ForwardsPage() {
  const hosts = useHosts(({ hosts }) => hosts)
  const running = useForwards()
  const lines = useMemo(() => linesOf(hosts, running), [hosts, running])
  const [last, setLast] = useState("")
  const { shown, input, close } = panel.use()
  const chosen = useCursor(last, lines, ({ key }) => key) ?? lines[0]
  const add = () => panel.open({ hostId: chosen?.hostId ?? (hosts.size === 1 ? [...hosts.keys()][0]! : "") })

  return (
    <div className="page">
      <ForwardList
        lines={lines}
        chosen={chosen}
        choose={({ key }) => setLast(key)}
        edit={({ hostId, spec }) => panel.open({ hostId, spec })}
        add={add}
      />
      <PanelInputContext key={input.key} value={input}>
        {shown && (
          <ForwardEditor
            {...shown}
            saved={(made, hostId) => setLast(forwardKey(hostId, made))}
            close={close}
          />
        )}
      </PanelInputContext>
    </div>
  )
}

/** Shows how many hosts with forwards are disconnected, beside the page's name in the navigation. */
export function LostForwards() {
  const lost = useForwards(({ tunnels }) => tunnels.filter(({ state }) => state === "lost").length)
  return lost > 0 && <small className="lost">{lost} down</small>
}
