import { type SessionTab, call } from "../../backend"
import { saveSystem } from "../../vault/hosts/changeHost"
import { useHosts } from "../../vault/hosts/store"

/** The hosts that have been asked since the page was loaded, each with the server that it was on. */
const asked = new Set<string>()

/** Detects the operating system of a host, and saves it with the host. A host that has no answer isn't asked again: it
 *  may run the same program for each request, for example a backup. */
async function detectSystem(tab: SessionTab) {
  const { hostId, sshSessionId, metadata } = tab
  const host = useHosts.getState().hosts.get(hostId!)
  if (!host || host.os?.id === "unknown") return
  const name = `${host.id} ${metadata.server}`
  if (asked.has(name)) return
  asked.add(name)
  try {
    const os = (await call("ssh_detect_os", { sessionId: sshSessionId!, carefully: true })) ?? {
      id: "unknown",
    }
    if (JSON.stringify(os) !== JSON.stringify(host.os)) await saveSystem(host.id, os)
  } catch {
    // Some hosts only allow a shell, some network devices nothing besides it, and some hosts were edited since they
    // connected.
  }
}

/** The sessions in which the user has begun to type. */
const begun = new Set<string | null>()

export const hasTyped = (tab?: SessionTab) => begun.has(tab?.sshSessionId ?? null)

/** Detects the system of a terminal's host once the user has typed a line there: then it has a shell. */
export function noteTyped(tab: SessionTab, text: string) {
  if (text !== "\r") begun.add(tab.sshSessionId)
  if (text.includes("\r") && begun.has(tab.sshSessionId)) detectSystem(tab)
}
