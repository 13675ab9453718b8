import { create } from "zustand"

import { type ScannedKey, call } from "../../backend"
import { goHome } from "../home"
import { useHosts } from "../hosts/store"
import { openPanel, useHostsView } from "../hosts/view"
import { certificateBeside } from "../keys/newKey"
import { earlierImports } from "./earlierImports"
import type { Scan } from "./plan"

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

/** Reads a configuration, the certificates beside its keys, and what was imported from it before. The path may begin with
 *  "~/". */
export async function scan(path: string): Promise<Scan> {
  const whole = path.trim().startsWith("~/")
    ? `${await call("local_get_home_dir")}${path.trim().slice(1)}`
    : path
  const found = await call("ssh_config_scan", { path: whole })
  const withCertificate = async (key: ScannedKey) => ({
    ...key,
    certificate: await certificateBeside(key.path),
  })
  const [keys, imported] = await Promise.all([
    Promise.all(found.keys.map(withCertificate)),
    earlierImports(useHosts.getState().userId, found.path),
  ])
  return { ...found, keys, imported }
}
