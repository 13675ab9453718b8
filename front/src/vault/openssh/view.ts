import { create } from "zustand"

import { call } from "../../backend"
import { goHome } from "../goHome"
import { setPanel, useHostsView } from "../hosts/view"

export const usualPath = "~/.ssh/config"

/** Whether the Hosts page shows the import from OpenSSH's configuration. */
export const useTakingOver = create<{ takingOver: boolean }>(() => ({ takingOver: false }))

export function showTakeOver() {
  setPanel(null)
  useTakingOver.setState({ takingOver: true })
  return goHome("hosts")
}

/** Shows the list of all hosts again. */
export function closeTakeOver() {
  useHostsView.setState({ query: "" })
  useTakingOver.setState({ takingOver: false })
}

/** Reads a configuration. The path may begin with "~/". */
export async function scan(path: string) {
  const whole = path.trim().startsWith("~/")
    ? `${await call("local_get_home_dir")}${path.trim().slice(1)}`
    : path
  return call("ssh_config_scan", { path: whole })
}
