import { useState } from "react"

import { HostList } from "../vault/hosts/HostList"
import { goHome } from "../vault/home"
import { turnInto } from "../workspace/workspace"
import type { PaneProps } from "./kinds"
import { openHostAs } from "./connecting/ConnectAsQuestion"
import type { ConnectAs } from "./connecting/connectAs"
import { filesOf } from "./files/filesOf"
import { terminalOn } from "./terminal/terminalOn"

/** A new tab, which lists the hosts to connect to. */
export function Welcome({ tab, inUse }: PaneProps) {
  const [view, setView] = useState({ query: "", chosen: "" })
  const open =
    (config: (hostId: string, chosen?: ConnectAs) => object) => (hostId: string, chosen?: ConnectAs) =>
      turnInto(tab.id, config(hostId, chosen))
  return (
    <HostList
      view={view}
      aside={!inUse}
      change={(change) => setView((view) => ({ ...view, ...change }))}
      open={open(terminalOn)}
      more={(line) =>
        line?.kind === "host"
          ? [
              [{ label: "Connect as…", act: () => openHostAs(line.host.id, open(terminalOn)) }],
              [{ label: "Browse files", keys: "Ctrl+Shift+O", act: () => open(filesOf)(line.host.id) }],
            ]
          : []
      }
      create={(address) => goHome("hosts", { kind: "host", id: null, address, tab: tab.id })}
    />
  )
}
