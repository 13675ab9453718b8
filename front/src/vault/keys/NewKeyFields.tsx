import { useContext, useEffect, useState } from "react"

import { call } from "../../backend"
import { Choice, Field, Group, Secret } from "../../ui/Form"
import { PanelInputContext } from "../../ui/pagePanel"
import { plain } from "../../ui/text"
import { useAction } from "../../ui/useAction"
import { useAnswer } from "../../ui/useAnswer"
import { CertificateText } from "./KeyDetails"
import { SecurityKeyPrompt } from "./SecurityKeyPrompt"
import { type NewKey, chooseKeyFiles, sources } from "./newKey"
import { type KeyPrompt, hearSecurityKey } from "./securityKey"
import { useFound } from "./useFound"

interface NewKeyFieldsProps {
  value: NewKey
  change: (change: Partial<NewKey>) => void
  /** Whether they are among a host's fields. The control that made them appear then keeps the focus. */
  ofHost?: boolean
}

export function NewKeyFields({ value, change, ofHost }: NewKeyFieldsProps) {
  const { source, label } = value
  return (
    <>
      <Choice label="Source" value={source} options={sources} choose={(source) => change({ source })} />
      {source === "file" && <ExistingKey value={value} change={change} ofHost={ofHost} />}
      {source.startsWith("sk-") && <SecurityKey value={value} change={change} />}
      <Field label={ofHost ? "Key name" : "Name"}>
        <input value={label} onChange={(event) => change({ label: event.target.value })} />
      </Field>
    </>
  )
}

function ExistingKey({ value, change, ofHost }: NewKeyFieldsProps) {
  const { privateKey, passphrase, certificate, label } = value
  const [fileName, setFileName] = useAnswer("fileName", "")
  const format = useFound(privateKey, (content) => call("ssh_detect_key_format", { content }))
  const input = useContext(PanelInputContext)!
  const { run, error } = useAction()

  const choose = async () => {
    const chosen = await chooseKeyFiles()
    if (Object.keys(chosen).length) input.change()
    const named = chosen.label ?? fileName
    // A label that was taken from the previous file is replaced.
    change({ ...chosen, label: label === fileName ? named : label })
    setFileName(named)
  }
  return (
    <>
      <Group label="Private key">
        <textarea
          rows={4}
          spellCheck={false}
          className="mono secret"
          autoFocus={!ofHost}
          aria-label="Private key"
          placeholder="Paste the key or choose its file"
          value={privateKey}
          onChange={(event) => change({ privateKey: event.target.value })}
        />
        <div className="buttons">
          <button type="button" onClick={() => run(choose)}>
            Choose…
          </button>
        </div>
      </Group>
      {(error || format.error) && <p role="alert">{error || format.error}</p>}
      {format.found?.needsPassphrase && (
        <Secret
          autoFocus
          label="Passphrase"
          value={passphrase}
          change={(passphrase) => change({ passphrase })}
        />
      )}
      <Field label="Certificate">
        <textarea
          rows={3}
          spellCheck={false}
          className="mono"
          placeholder="Only if your hosts require one"
          value={certificate}
          onChange={(event) => change({ certificate: event.target.value })}
        />
      </Field>
      <CertificateText text={certificate} />
    </>
  )
}

/** How often to look for connected security keys. */
const securityKeyCheckInterval = 2000

function usePluggedIn() {
  const [devices, setDevices] = useState<{ path: string; name: string }[]>([])
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | null = null
    let stop = false
    const refresh = async () => {
      const found = await call("fido2_list_devices").catch(() => [])
      if (stop) return
      setDevices(found)
      timer = setTimeout(refresh, securityKeyCheckInterval)
    }
    refresh()
    return () => {
      stop = true
      if (timer) clearTimeout(timer)
    }
  }, [])
  return devices
}

function SecurityKey({ value: { devicePath }, change }: NewKeyFieldsProps) {
  const [prompt, setPrompt] = useState<KeyPrompt | null>(null)
  useEffect(() => hearSecurityKey([""], setPrompt), [])
  const devices = usePluggedIn()
  const first = devices[0]?.path ?? ""
  const isThere = devices.some(({ path }) => path === devicePath)
  useEffect(() => {
    if (!isThere) change({ devicePath: first })
  }, [isThere, first])
  return (
    <>
      {devices.length > 1 && (
        <Choice
          label="Security key"
          value={devicePath}
          options={devices.map(({ path, name }, index) => [path, `${index + 1}. ${plain(name)}`])}
          choose={(devicePath) => change({ devicePath })}
        />
      )}
      <p className="quiet">Plug in your security key and touch it when it blinks.</p>
      {prompt && <SecurityKeyPrompt prompt={prompt} />}
    </>
  )
}
