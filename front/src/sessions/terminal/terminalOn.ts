import type { NewTab, TabUpdates } from "../../backend"
import { useHosts } from "../../vault/hosts/store"
import { asSaved } from "../connecting/connectAs"

/** Returns a tab that connects to a host when it's first shown, with the user's choices for this connection. */
export function terminalOn(hostId: string, chosen = asSaved): NewTab & TabUpdates {
  const { name, host, port, username, icon } = useHosts.getState().hosts.get(hostId)!
  const metadata = {
    hostname: host,
    port,
    username,
    hostIcon: icon ?? null,
    connectAs: chosen === asSaved ? null : JSON.stringify(chosen),
  }
  return { title: name, tabType: "ssh", status: "connecting", hostId, metadata }
}
