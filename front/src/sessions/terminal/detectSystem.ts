import { type SessionTab, call } from "../../backend"
import { saveSystem } from "../../vault/hosts/changeHost"
import { useHosts } from "../../vault/hosts/store"

/** The hosts that have been asked since the page was loaded, with their addresses. */
const asked = new Set<string>()

/** Detects the operating system of a host when its first terminal opens, and saves it with the host. */
export async function detectSystem({ hostId, sshSessionId }: SessionTab) {
  const host = useHosts.getState().hosts.get(hostId!)
  if (!host) return
  const name = `${host.id} ${host.host}:${host.port}`
  if (asked.has(name)) return
  asked.add(name)
  // Fails on hosts that only allow a shell. They work without it.
  const os = await call("ssh_detect_os", { sessionId: sshSessionId! }).catch(() => null)
  if (os && JSON.stringify(os) !== JSON.stringify(host.os)) await saveSystem(host.id, os)
}
