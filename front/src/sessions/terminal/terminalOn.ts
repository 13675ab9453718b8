import type { NewTab } from "../../backend"
import { useHosts } from "../../vault/hosts/store"

/** A tab that connects to a host when it's shown. */
export function terminalOn(hostId: string): NewTab {
  const { name, host, port, username, icon } = useHosts.getState().hosts.get(hostId)!
  const metadata = { hostname: host, port, username, hostIcon: icon ?? null }
  return { title: name, tabType: "ssh", status: "connecting", hostId, metadata }
}
