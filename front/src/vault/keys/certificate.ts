import { type EntryData, call } from "../../backend"
import { exactTime } from "../../ui/text"

/** What to change in a key's entry when this text was typed as its certificate. Fails as `checkCertificate`. */
export async function certificateChange(typed: string, { certificate = "", publicKey = "" }: EntryData) {
  const text = typed.trim()
  if (text === certificate.trim()) return {}
  if (text) await checkCertificate(text, publicKey)
  return { certificate: text || null }
}

/** Fails, in words for the user, if nobody can sign in with this certificate and the key. */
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
