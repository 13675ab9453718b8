import { useEffect, useState } from "react"

import { type CertificateMetadata, type EntryData, call } from "../../backend"
import { ConfirmButton } from "../../ui/ConfirmButton"
import { Field, Form } from "../../ui/Form"
import { Panel } from "../../ui/Panel"
import { useAction } from "../../ui/useAction"
import { changeKey, deleteKey, useKeys } from "./store"

export function KeyDetails({ id, close }: { id: string; close: () => void }) {
  const key = useKeys(({ keys }) => keys.get(id))
  const [data, setData] = useState<EntryData | null>(null)
  const [label, setLabel] = useState(key?.label ?? "")
  const [certificate, setCertificate] = useState("")

  useEffect(() => {
    call("vm_get_entry_data", { entryId: id, includeSensitive: false }).then((data) => {
      setData(data)
      setCertificate(data.certificate ?? "")
    })
  }, [key])

  const copy = useAction(() => call("clipboard-manager.write_text", { text: data!.publicKey ?? "" }))
  const remove = useAction(async () => {
    await deleteKey(id)
    close()
  })
  if (!key || !data) return <Panel title={key?.label ?? ""} close={close} children={null} />

  return (
    <Panel title={key.label} close={close}>
      <dl className="facts">
        <dt>Type</dt>
        <dd>{key.keyType}</dd>
        <dt>Fingerprint</dt>
        <dd className="mono">{key.fingerprint}</dd>
        <dt>Public key</dt>
        <dd>
          <code>{data.publicKey}</code>
          <div className="form-actions">
            <button onClick={() => copy.run()}>Copy</button>
          </div>
          {copy.error && <p role="alert">{copy.error}</p>}
        </dd>
        {data.certificateMetadata && <Certificate {...data.certificateMetadata} />}
      </dl>
      <Form
        submit="Save"
        onSubmit={() => changeKey(id, { label, certificate })}
        actions={<ConfirmButton label="Delete" question="Delete for good" act={remove.run} />}
      >
        <Field label="Label">
          <input value={label} onChange={(event) => setLabel(event.target.value)} />
        </Field>
        <Field label="Certificate">
          <textarea
            rows={3}
            spellCheck={false}
            className="mono"
            value={certificate}
            onChange={(event) => setCertificate(event.target.value)}
          />
        </Field>
        {remove.error && <p role="alert">{remove.error}</p>}
      </Form>
    </Panel>
  )
}

/** OpenSSH writes "for ever" as the largest number there is. */
const day = (seconds: number) => (seconds > 1e11 ? "for ever" : new Date(seconds * 1000).toLocaleString())

function Certificate({ certType, keyId, principals, validAfter, validBefore }: CertificateMetadata) {
  const over = validBefore * 1000 < Date.now()
  return (
    <>
      <dt>Certificate</dt>
      <dd>
        {keyId} ({certType})
      </dd>
      <dt>For</dt>
      <dd>{principals.join(", ") || "anybody"}</dd>
      <dt>Valid</dt>
      <dd role={over ? "alert" : undefined}>
        {validAfter > 0 && `from ${day(validAfter)} `}
        {validBefore > 1e11 ? "for ever" : `until ${day(validBefore)}`}
      </dd>
    </>
  )
}
