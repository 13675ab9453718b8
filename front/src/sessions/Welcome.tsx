import { useState } from "react"

import { HostList } from "../vault/hosts/HostList"
import { goHome } from "../vault/goHome"
import { turnInto } from "../workspace/workspace"
import type { PaneProps } from "./kinds"
import { filesOf } from "./files/filesOf"
import { terminalOn } from "./terminal/terminalOn"

/** A new tab: the chosen host opens in it. */
export function Welcome({ tab }: PaneProps) {
  const [view, setView] = useState({ query: "", chosen: "" })
  const open = (config: (hostId: string) => object) => (hostId: string) => turnInto(tab.id, config(hostId))
  return (
    <HostList
      view={view}
      change={(change) => setView((view) => ({ ...view, ...change }))}
      open={open(terminalOn)}
      more={(line) => [
        line?.kind === "host" && {
          label: "Browse files",
          keys: "Ctrl+Shift+O",
          act: () => open(filesOf)(line.host.id),
        },
      ]}
      create={(address) => goHome("hosts", { kind: "host", id: null, address })}
    />
  )
}
