import { create } from "zustand"

import { call } from "../../backend"
import { goHome } from "../goHome"
import { edit, useHostsView } from "../hosts/view"

export const usualPath = "~/.ssh/config"

/** Whether the page of the hosts shows what OpenSSH's configuration has. */
export const useTakingOver = create<{ takingOver: boolean }>(() => ({ takingOver: false }))

export function showTakeOver() {
  edit(null)
  useTakingOver.setState({ takingOver: true })
  return goHome("hosts")
}

/** Shows the hosts again, all of them. */
export function closeTakeOver() {
  useHostsView.setState({ query: "" })
  useTakingOver.setState({ takingOver: false })
}

/** Reads a configuration. Paths may begin with "~/", as people write them. */
export async function scan(path: string) {
  const whole = path.trim().startsWith("~/")
    ? `${await call("local_get_home_dir")}${path.trim().slice(1)}`
    : path
  return call("ssh_config_scan", { path: whole })
}
