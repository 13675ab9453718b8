/** A host key, as OpenSSH writes it. */
export interface HostKey {
  type: string
  /** In base64, like the fingerprint. */
  key: string
  fingerprint: string
}

/** Reads a line like "ssh-ed25519 AAAA…". */
export async function readKey(line: string): Promise<HostKey> {
  const [type = "", key = ""] = line.split(" ")
  const bytes = Uint8Array.from(atob(key), (letter) => letter.charCodeAt(0))
  const hash = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes))
  const fingerprint = `SHA256:${btoa(String.fromCharCode(...hash)).replace(/=+$/, "")}`
  return { type, key, fingerprint }
}

/** Compares the key with text that the user copied from elsewhere: a fingerprint, or a line from `ssh-keygen -l`,
 *  `known_hosts` or a public key file. */
export function compareKey({ key, fingerprint }: HostKey, text: string): "same" | "other" | "unclear" {
  const keys = text.split(/\s+/).filter((word) => /^(SHA256:|AAAA)/.test(word))
  if (!keys.length) return "unclear"
  return keys.some((word) => word === key || word.replace(/=+$/, "") === fingerprint) ? "same" : "other"
}
