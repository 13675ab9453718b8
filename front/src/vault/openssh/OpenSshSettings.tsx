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
  const { run, errorAt } = useAction()
  const write = async () => {
    setExported(await exportHosts(userId))
    setKeysExported("")
  }
  const keys = exported?.keys ?? []
  return (
    <section>
      <h2>OpenSSH</h2>
      <Line
        label="Import"
        buttons={<button onClick={() => run(showImport, "import")}>Import…</button>}
        error={errorAt("import")}
      >
        <code>{usualPath}</code>
      </Line>
      <Line
        label="Export"
        buttons={<button onClick={() => run(write, "export")}>Export…</button>}
        error={errorAt("export")}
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
            <button onClick={() => run(async () => setKeysExported(await exportKeys(keys)), "keys")}>
              Export keys…
            </button>
          }
          note={keysExported && <p>{plain(keysExported, 1000)}</p>}
          error={errorAt("keys")}
        >
          {counted(keys.length, "key")} as files
        </Line>
      )}
    </section>
  )
}
