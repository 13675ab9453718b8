import { type SessionTab, call } from "../../backend"
import { saveSystem, useHosts } from "../../vault/hosts/store"

/** The hosts that have been asked since the page began, with their addresses. */
const asked = new Set<string>()

/** Asks a host which system it runs, by the first terminal that opens on it, and keeps the answer with the host. */
export async function learnSystem({ hostId, sshSessionId }: SessionTab) {
  const host = useHosts.getState().hosts.get(hostId!)
  if (!host) return
  const name = `${host.id} ${host.host}:${host.port}`
  if (asked.has(name)) return
  asked.add(name)
  // A host that allows nothing but its shell is as good without.
  const os = await call("ssh_detect_os", { sessionId: sshSessionId! }).catch(() => null)
  if (os && JSON.stringify(os) !== JSON.stringify(host.os)) await saveSystem(host.id, os)
}
