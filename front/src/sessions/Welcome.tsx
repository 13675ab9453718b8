import { useState } from "react"

import { call } from "../backend"
import { HostList } from "../vault/hosts/HostList"
import { goHome } from "../window/goHome"
import type { PaneProps } from "./kinds"
import { terminalOn } from "./terminal/terminalOn"

/** A new tab: the chosen host opens in it. */
export function Welcome({ tab }: PaneProps) {
  const [view, setView] = useState({ query: "", chosen: "" })
  return (
    <HostList
      view={view}
      change={(change) => setView((view) => ({ ...view, ...change }))}
      open={(hostId) => call("session_update_tab", { tabId: tab.id, updates: terminalOn(hostId) as object })}
      create={(address) => goHome("hosts", { kind: "host", id: null, address })}
    />
  )
}
