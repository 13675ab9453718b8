import { useState } from "react"

import { type CreatedKey, call } from "../backend"
import { Field } from "../ui/Form"
import { Panel } from "../ui/Panel"
import { useAction } from "../ui/useAction"
import { useAnswer } from "../ui/useAnswer"
import { useAgents } from "./store"

interface NewKeyProps {
  created: (key: CreatedKey) => void
  close: () => void
}

/** Asks for a name for an access key. */
export function NewKey({ created, close }: NewKeyProps) {
  const [name, setName] = useAnswer("name", "")
  const create = async () => created(await call("agents_create_key", { name }))
  return (
    <Panel title="New access key" close={close} main={{ label: "Create key", act: create }}>
      <Field label="Name">
        <input
          autoFocus
          placeholder="For example, Laptop"
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
      </Field>
    </Panel>
  )
}

/** Returns the address of vostel's MCP server, with the header that authenticates an agent. `block` has the format of
 *  agents' configuration files. */
export function configuration(port: number, token: string) {
  const address = `http://127.0.0.1:${port}/mcp`
  const authorization = `Bearer ${token}`
  const vostel = { type: "http", url: address, headers: { Authorization: authorization } }
  return {
    address,
    header: `Authorization: ${authorization}`,
    block: JSON.stringify({ mcpServers: { vostel } }, null, 2),
  }
}

interface ShownKeyProps {
  created: CreatedKey
  close: () => void
}

/** Shows an access key right after it was created. It can't be shown again. */
export function ShownKey({ created: { key, token }, close }: ShownKeyProps) {
  const { port, enabled } = useAgents(({ state }) => state)!
  const { address, header, block } = configuration(port, token)
  return (
    <Panel
      title={`Access key for ${key.name}`}
      close={close}
      main={{ label: "Done", act: close }}
      canCancel={false}
    >
      <p>Copy the key now. It won’t be shown again.</p>
      <Line label="Address" text={address} />
      <Line label="Header" text={header} />
      <p className="quiet">Or add this to the agent’s MCP configuration:</p>
      <pre className="exactly configuration">{block}</pre>
      <div className="buttons">
        <Copy label="Copy configuration" text={block} autoFocus />
      </div>
      {!enabled && <p className="quiet">AI agents are turned off. The key works once you turn them on.</p>}
    </Panel>
  )
}

const Line = ({ label, text }: { label: string; text: string }) => (
  <div className="copied">
    <span className="quiet">{label}</span>
    <input readOnly className="mono" aria-label={label} value={text} />
    <Copy label={`Copy ${label.toLowerCase()}`} text={text} />
  </div>
)

/** How long the button says "Copied", in milliseconds. */
const copiedFor = 1500

function Copy({ label, text, autoFocus }: { label: string; text: string; autoFocus?: boolean }) {
  const [done, setDone] = useState(false)
  const { run, error } = useAction()
  const copy = async () => {
    await call("clipboard-manager.write_secret", { text })
    setDone(true)
    setTimeout(() => setDone(false), copiedFor)
  }
  return (
    <button type="button" aria-label={label} title={error} autoFocus={autoFocus} onClick={() => run(copy)}>
      {error ? "Failed" : done ? "Copied" : "Copy"}
    </button>
  )
}
