import type { NewTab, TabUpdates } from "../../backend"
import { distinctName } from "../../vault/hosts/distinctName"
import { userOn } from "../../vault/hosts/signIn"
import { hostDeleted, useHosts } from "../../vault/hosts/store"
import { asSaved } from "../connecting/connectAs"

/** Returns a tab that connects to a host when it's first shown, with the user's choices for this connection. */
export function terminalOn(hostId: string, chosen = asSaved): NewTab & TabUpdates {
  const host = useHosts.getState().hosts.get(hostId)
  if (!host) throw hostDeleted
  const metadata = {
    hostname: host.host,
    port: host.port,
    username: userOn(host),
    hostIcon: host.icon ?? null,
    connectAs: chosen === asSaved ? null : JSON.stringify(chosen),
  }
  return { title: distinctName(hostId)!, tabType: "ssh", status: "connecting", hostId, metadata }
}
