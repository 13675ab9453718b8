import { useEffect, useState } from "react"

import { call } from "../../backend"
import { Field, Group } from "../../ui/Form"
import { SecurityKeyWish } from "./SecurityKeyWish"
import { type NewKey, sources } from "./newKey"
import { type Wish, hearSecurityKey } from "./securityKey"

interface NewKeyFieldsProps {
  value: NewKey
  change: (change: Partial<NewKey>) => void
}

export function NewKeyFields({ value, change }: NewKeyFieldsProps) {
  const { source, label } = value
  return (
    <>
      <Field label="From">
        <select value={source} onChange={(event) => change({ source: event.target.value as typeof source })}>
          {Object.entries(sources).map(([value, text]) => (
            <option key={value} value={value}>
              {text}
            </option>
          ))}
        </select>
      </Field>
      {source === "file" && <ExistingKey value={value} change={change} />}
      {source.startsWith("sk-") && <SecurityKey />}
      <Field label="Key's label">
        <input value={label} onChange={(event) => change({ label: event.target.value })} />
      </Field>
    </>
  )
}

function ExistingKey({ value: { privateKey, passphrase, label }, change }: NewKeyFieldsProps) {
  const [format, setFormat] = useState({ needsPassphrase: false, error: "" })
  useEffect(() => {
    let stop = false
    const tell = (found: Partial<typeof format>) =>
      stop || setFormat({ needsPassphrase: false, error: "", ...found })
    if (!privateKey.trim()) tell({})
    else call("ssh_detect_key_format", { content: privateKey }).then(tell, (error) => tell({ error }))
    return () => void (stop = true)
  }, [privateKey])

  /** The private key and, where there is one, the certificate that lies beside it. */
  const read = async (files: Iterable<File>) => {
    for (const file of files) {
      const text = await file.text()
      if (/^\S+-cert-v01@openssh\.com /.test(text)) change({ certificate: text.trim() })
      else if (!/^(ssh|ecdsa|sk)-\S+ /.test(text)) change({ privateKey: text, label: label || file.name })
    }
  }

  return (
    <>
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
          autoFocus
          aria-label="Private key"
          placeholder="… or paste it here"
          value={privateKey}
          onChange={(event) => change({ privateKey: event.target.value })}
        />
      </Group>
      {format.error && <p role="alert">{format.error}</p>}
      {format.needsPassphrase && (
        <Field label="Passphrase">
          <input
            type="password"
            autoFocus
            value={passphrase}
            onChange={(event) => change({ passphrase: event.target.value })}
          />
        </Field>
      )}
    </>
  )
}

function SecurityKey() {
  const [wish, setWish] = useState<Wish | null>(null)
  useEffect(() => hearSecurityKey([""], setWish), [])
  return (
    <>
      <p className="quiet">Plug the key in, and touch it when it blinks.</p>
      {wish && <SecurityKeyWish wish={wish} />}
    </>
  )
}
