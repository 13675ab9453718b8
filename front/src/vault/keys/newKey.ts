import { call } from "../../backend"
import { nameOf } from "../../ui/paths"
import { checkCertificate } from "./certificate"
import { addKey, useKeys } from "./store"

export const sources = {
  file: "Import an existing key",
  ed25519: "Generate an Ed25519 key",
  rsa: "Generate an RSA key",
  "sk-ed25519": "Use a security key (Ed25519)",
  "sk-ecdsa": "Use a security key (ECDSA)",
}

/** A key that isn't in the vault yet. */
export interface NewKey {
  source: keyof typeof sources
  label: string
  /** The security key that generates it. */
  devicePath: string
  /** The rest is for an existing key. */
  privateKey: string
  passphrase: string
  certificate: string
}

export const blankKey: NewKey = {
  source: "file",
  label: "",
  devicePath: "",
  privateKey: "",
  passphrase: "",
  certificate: "",
}

/** The certificate that `ssh` would use with a key file; null if there is none or it's damaged. */
export const certificateBeside = (keyFilePath: string) =>
  call("ssh_check_companion_certificate", { keyFilePath }).catch(() => null)

/** Asks for a private key file. Also reads the certificate beside it, unless the user chooses a certificate too. */
export async function chooseKeyFiles(): Promise<Partial<NewKey>> {
  const defaultPath = `${await call("local_get_home_dir")}/.ssh/`
  const paths = await call("dialog.open", { options: { title: "Private key", defaultPath, multiple: true } })
  const chosen: Partial<NewKey> = {}
  for (const path of paths ?? []) {
    const text = await call("local_read_text_file", { path })
    if (/^\S+-cert-v01@openssh\.com /.test(text)) chosen.certificate = text.trim()
    else if (!/^(ssh|ecdsa|sk)-\S+ /.test(text)) {
      Object.assign(chosen, { privateKey: text, label: nameOf(path) })
      // Without one, the field is emptied: it may have that of the key that was chosen before.
      chosen.certificate ??= (await certificateBeside(path))?.content.trim() ?? ""
    }
  }
  if (paths?.length && !Object.keys(chosen).length)
    throw "This is the public half of the key. Choose the private one, which usually has no “.pub” in its name."
  return chosen
}

/** Generates a key pair, or reads the existing one, and saves it in the vault. Returns its id there. */
export async function makeKey({ source, label, privateKey, ...rest }: NewKey): Promise<string> {
  const { userId } = useKeys.getState() // another vault may be open when the security key is touched
  switch (source) {
    case "ed25519":
    case "rsa": {
      const pair = await call("ssh_generate_keypair", { keyType: source, comment: label })
      return addKey({ label: label || "New key", ...pair }, userId)
    }
    case "sk-ed25519":
    case "sk-ecdsa": {
      const pair = await call("fido2_generate_key", {
        options: { keyType: source, comment: label, devicePath: rest.devicePath || undefined },
      })
      return addKey({ label: label || pair.deviceInfo.name, ...pair }, userId)
    }
    case "file": {
      const passphrase = rest.passphrase || undefined
      const key = await call("ssh_import_key", { content: privateKey, passphrase })
      if (rest.certificate) await checkCertificate(rest.certificate, key.public_key)
      const payload = {
        label: label || key.comment || key.key_type,
        keyType: key.key_type,
        publicKey: key.public_key,
        fingerprint: key.fingerprint,
        privateKey: key.private_key,
        passphrase,
        originalPrivateKey: key.original_private_key ?? undefined,
        originalFormat: key.original_format ?? undefined,
        comment: key.comment ?? undefined,
        certificate: rest.certificate || undefined,
      }
      return addKey(payload, userId)
    }
  }
}
