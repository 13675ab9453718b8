import type { NewTab } from "../../backend"
import { useHosts } from "../../vault/hosts/store"

/** A tab with a host's files. It connects when it's shown. */
export function filesOf(hostId: string): NewTab {
  const { name, host, port, username, icon } = useHosts.getState().hosts.get(hostId)!
  const metadata = { hostname: host, port, username, hostIcon: icon ?? null }
  return { title: name, tabType: "sftp", status: "connecting", hostId, metadata }
}
