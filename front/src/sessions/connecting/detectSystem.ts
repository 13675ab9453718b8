import { type SessionTab, call } from "../../backend"
import { saveSystem } from "../../vault/hosts/changeHost"
import { useHosts } from "../../vault/hosts/store"

/** The hosts that have been asked since the page was loaded, with their addresses. */
const asked = new Set<string>()

/** Detects the operating system of the host that a session has connected to, and saves it with the host. Only a host that
 *  serves files is asked. Others may run the same program for each request, such as a menu or a backup, so all they tell
 *  is what their SSH server says about itself. */
export async function detectSystem(
  { hostId, metadata }: SessionTab,
  sessionId: string,
  servesFiles: boolean,
) {
  const host = useHosts.getState().hosts.get(hostId!)
  if (!host || (host.os && !servesFiles)) return
  if (host.host !== metadata.hostname || host.port !== metadata.port) return // edited since it connected
  const name = `${host.id} ${host.host}:${host.port}`
  if (servesFiles && asked.has(name)) return
  if (servesFiles) asked.add(name)
  try {
    const os = await call("ssh_detect_os", { sessionId, asks: servesFiles })
    if (os && JSON.stringify(os) !== JSON.stringify(host.os)) await saveSystem(host.id, os)
  } catch {
    // Some hosts only allow file transfers.
  }
}
