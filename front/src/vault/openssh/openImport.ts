import { create } from "zustand"

import { call } from "../../backend"
import { goHome } from "../home"
import { openPanel, useHostsView } from "../hosts/view"

export const usualPath = "~/.ssh/config"

/** Whether the Hosts page shows the import from OpenSSH's configuration. */
export const useImport = create<{ isShown: boolean }>(() => ({ isShown: false }))

export async function showImport() {
  if (!(await openPanel(null))) return
  useImport.setState({ isShown: true })
  await goHome("hosts")
}

/** Shows the list of all hosts again. */
export function closeImport() {
  useHostsView.setState({ query: "" })
  useImport.setState({ isShown: false })
}

/** Reads a configuration. The path may begin with "~/". */
export async function scan(path: string) {
  const whole = path.trim().startsWith("~/")
    ? `${await call("local_get_home_dir")}${path.trim().slice(1)}`
    : path
  return call("ssh_config_scan", { path: whole })
}
