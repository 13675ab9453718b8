import { useState } from "react"

import { call } from "../backend"
import { Field, Group } from "../ui/Form"
import { useAction } from "../ui/useAction"
import { addKey } from "./store"

/** Makes a key pair or takes an existing one. It's no form of its own, since it also stands inside others. */
export function AddKey({ added }: { added: (id: string) => void }) {
  const [source, setSource] = useState<"file" | "ed25519" | "rsa">("file")
  const [label, setLabel] = useState("")
  const [content, setContent] = useState("")
  const [certificate, setCertificate] = useState("")
  const [passphrase, setPassphrase] = useState("")
  const [needsPassphrase, setNeedsPassphrase] = useState(false)

  const take = useAction(async (text: string) => {
    setContent(text)
    setNeedsPassphrase(
      text.trim() !== "" && (await call("ssh_detect_key_format", { content: text })).needsPassphrase,
    )
  })

  /** The private key and, where there is one, the certificate that lies beside it. */
  const read = async (files: Iterable<File>) => {
    for (const file of files) {
      const text = await file.text()
      if (/^\S+-cert-v01@openssh\.com /.test(text)) setCertificate(text.trim())
      else if (!/^(ssh|ecdsa|sk)-\S+ /.test(text)) {
        setLabel((label) => label || file.name)
        await take.run(text)
      }
    }
  }

  const add = useAction(async () => {
    if (source !== "file") {
      const { privateKey, publicKey, fingerprint, keyType, comment } = await call("ssh_generate_keypair", {
        keyType: source,
        comment: label,
      })
      return added(
        await addKey({ label: label || "New key", privateKey, publicKey, fingerprint, keyType, comment }),
      )
    }
    const key = await call("ssh_import_key", { content, passphrase: passphrase || undefined })
    const id = await addKey({
      label: label || key.comment || key.key_type,
      keyType: key.key_type,
      publicKey: key.public_key,
      fingerprint: key.fingerprint,
      privateKey: key.private_key,
      passphrase: passphrase || undefined,
      originalPrivateKey: key.original_private_key ?? undefined,
      originalFormat: key.original_format ?? undefined,
      comment: key.comment ?? undefined,
      certificate: certificate || undefined,
    })
    added(id)
  })

  return (
    <fieldset
      className="form"
      aria-label="Add a key"
      onKeyDown={(event) => {
        if (event.key !== "Enter" || !(event.target instanceof HTMLInputElement)) return
        event.preventDefault()
        add.run()
      }}
    >
      <Field label="From">
        <select value={source} onChange={(event) => setSource(event.target.value as typeof source)}>
          <option value="file">An existing key</option>
          <option value="ed25519">A new Ed25519 pair</option>
          <option value="rsa">A new RSA pair</option>
        </select>
      </Field>
      {source === "file" && (
        <Group label="Private key">
          <input
            type="file"
            multiple
            aria-label="Key file"
            onChange={(event) => read(event.target.files ?? [])}
          />
          <textarea
            rows={4}
            spellCheck={false}
            className="mono"
            aria-label="Private key"
            placeholder="… or paste it here"
            value={content}
            onChange={(event) => take.run(event.target.value)}
          />
        </Group>
      )}
      {source === "file" && needsPassphrase && (
        <Field label="Passphrase">
          <input
            type="password"
            autoFocus
            value={passphrase}
            onChange={(event) => setPassphrase(event.target.value)}
          />
        </Field>
      )}
      <Field label="Label">
        <input value={label} onChange={(event) => setLabel(event.target.value)} />
      </Field>
      {(add.error || take.error) && <p role="alert">{add.error || take.error}</p>}
      <div className="form-actions">
        <button type="button" onClick={() => add.run()}>
          Add key
        </button>
      </div>
    </fieldset>
  )
}
