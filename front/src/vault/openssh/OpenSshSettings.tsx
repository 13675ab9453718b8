import { useState } from "react"

import { Line } from "../../ui/Line"
import { counted, plain } from "../../ui/text"
import { useAction } from "../../ui/useAction"
import type { SectionProps } from "../../workspace/pages"
import { exportKeys } from "../keys/exportKeys"
import { type Exported, exportHosts } from "./exportHosts"
import { showImport, usualPath } from "./openImport"

export function OpenSshSettings({ userId }: SectionProps) {
  const [exported, setExported] = useState<Exported | null>(null)
  const [keysExported, setKeysExported] = useState("")
  const { run, error } = useAction()
  const write = async () => {
    setExported(await exportHosts(userId))
    setKeysExported("")
  }
  const keys = exported?.keys ?? []
  return (
    <section>
      <h2>OpenSSH</h2>
      <Line label="Import" buttons={<button onClick={() => run(showImport)}>Import…</button>}>
        <code>{usualPath}</code>
      </Line>
      <Line
        label="Export"
        buttons={<button onClick={() => run(write)}>Export…</button>}
        note={exported?.lines.map((line, index) => (
          <p key={index}>{plain(line, 1000)}</p>
        ))}
      >
        Hosts as a configuration file
      </Line>
      {keys.length > 0 && (
        <Line
          label="Their keys"
          buttons={
            <button onClick={() => run(async () => setKeysExported(await exportKeys(keys)))}>
              Export keys…
            </button>
          }
          note={keysExported && <p>{plain(keysExported, 1000)}</p>}
        >
          {counted(keys.length, "key")} as files
        </Line>
      )}
      {error && <p role="alert">{error}</p>}
    </section>
  )
}
