import { useEffect, useState } from "react"

import { type CertificateMetadata, type EntryData, call } from "../../backend"
import { Field, Group, NameOf } from "../../ui/Form"
import { Line } from "../../ui/Line"
import { Panel } from "../../ui/Panel"
import { exactTime, plain } from "../../ui/text"
import { useAction } from "../../ui/useAction"
import { useAnswer } from "../../ui/useAnswer"
import { certificateChange } from "./certificate"
import { exportKeys } from "./exportKeys"
import { removeKey } from "./remove"
import { changeKey, isSecurityKey, useKeys } from "./store"
import { useFound } from "./useFound"

export function KeyDetails({ id, close }: { id: string; close: () => void }) {
  const key = useKeys(({ keys }) => keys.get(id))!
  const [data, setData] = useState<EntryData | null>(null)
  const [label, setLabel] = useAnswer("label", key.label)
  const [typed, setTyped] = useAnswer<string | null>("certificate", null)
  const [exported, setExported] = useState("")
  const { run, errorAt } = useAction()
  const certificate = typed ?? data?.certificate ?? ""

  useEffect(() => {
    run(async () => setData(await call("vm_get_entry_data", { entryId: id, includeSensitive: false })))
  }, [])

  const save = async () => {
    await changeKey(id, {
      label: label.trim() || key.label,
      ...(data && (await certificateChange(certificate, data))),
    })
    close()
  }
  const write = async () => setExported(await exportKeys([{ entryId: id }]))
  const copy = () => call("clipboard-manager.write_text", { text: data?.publicKey ?? "" })
  return (
    <Panel
      edits
      title={key.label}
      close={close}
      main={{ label: "Save", act: save }}
      danger={{ label: "Delete", act: () => removeKey(key, close) }}
    >
      <NameOf aside value={label} change={setLabel} placeholder={key.label} />
      <dl className="facts">
        <dt>Type</dt>
        <dd>{key.keyType}</dd>
        <dt>Fingerprint</dt>
        <dd className="mono">{key.fingerprint}</dd>
      </dl>
      <Group label="Public key" error={errorAt("copy")}>
        <textarea rows={4} readOnly className="mono" aria-label="Public key" value={data?.publicKey ?? ""} />
        <div className="buttons">
          <button type="button" onClick={() => run(copy, "copy")}>
            Copy
          </button>
        </div>
      </Group>
      <Line
        label="Files"
        buttons={
          <button type="button" onClick={() => run(write, "export")}>
            Export…
          </button>
        }
        note={exported && <p>{plain(exported, 1000)}</p>}
        error={errorAt("export")}
      >
        {isSecurityKey(key) ? "Public key" : "Private and public key"}
      </Line>
      <Field label="Certificate">
        <textarea
          rows={3}
          spellCheck={false}
          className="mono"
          value={certificate}
          onChange={(event) => setTyped(event.target.value)}
        />
      </Field>
      <CertificateText text={certificate} />
      {errorAt("") && <p role="alert">{errorAt("")}</p>}
    </Panel>
  )
}

/** OpenSSH writes "forever" as the largest number there is. */
const forEver = 1e11

/** Shows the content of a certificate, which may not be saved yet. */
export function CertificateText({ text }: { text: string }) {
  const { found, error } = useFound(text, (certificate) => call("ssh_parse_certificate", { certificate }))
  if (error) return <p role="alert">This isn’t an OpenSSH certificate.</p>
  return found && <Certificate {...found} />
}

function Certificate({ certType, keyId, principals, validAfter, validBefore }: CertificateMetadata) {
  const over = validBefore * 1000 < Date.now()
  return (
    <dl className="facts">
      <dt />
      <dd>
        {plain(keyId)} ({certType})
      </dd>
      <dt>Principals</dt>
      <dd role={principals.length ? undefined : "alert"}>
        {plain(principals.join(", ")) || "none: most hosts reject this certificate"}
      </dd>
      <dt>Valid</dt>
      <dd role={over ? "alert" : undefined}>
        {validAfter > 0 && `from ${exactTime(validAfter * 1000)} `}
        {validBefore > forEver ? "forever" : `until ${exactTime(validBefore * 1000)}`}
      </dd>
    </dl>
  )
}
