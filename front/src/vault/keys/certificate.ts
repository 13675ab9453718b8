import { type EntryData, call } from "../../backend"
import { exactTime } from "../../ui/text"

/** Returns the changes to a key's entry for a typed certificate. Rejects as `checkCertificate` does. */
export async function certificateChange(typed: string, { certificate = "", publicKey = "" }: EntryData) {
  const text = typed.trim()
  if (text === certificate.trim()) return {}
  if (text) await checkCertificate(text, publicKey)
  return { certificate: text || null }
}

/** Rejects with a sentence for the user if this certificate can't be used to sign in with the key. */
export async function checkCertificate(certificate: string, publicKey: string) {
  const checked = await call("ssh_validate_certificate", { certificate, publicKey }).catch(() => null)
  if (!checked)
    throw "This isn’t an OpenSSH certificate. Enter the text of the file whose name ends in -cert.pub."
  const { matchesKey, isExpired, metadata } = checked
  if (!matchesKey) throw "This certificate is for another key."
  if (metadata.certType === "host") throw "This certificate is for hosts. Use one for users."
  if (isExpired)
    throw `This certificate expired on ${exactTime(metadata.validBefore * 1000)}. Use a current one.`
}
