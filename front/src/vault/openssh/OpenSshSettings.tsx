import { useState } from "react"

import { Line } from "../../ui/Line"
import { plain } from "../../ui/text"
import { useAction } from "../../ui/useAction"
import type { SectionProps } from "../../workspace/pages"
import { exportHosts } from "./exportHosts"
import { showTakeOver, usualPath } from "./view"

export function OpenSshSettings({ userId }: SectionProps) {
  const [told, setTold] = useState<string[]>([])
  const { run, error } = useAction()
  return (
    <section>
      <h2>OpenSSH</h2>
      <Line label="Import" buttons={<button onClick={() => run(showTakeOver)}>Import…</button>}>
        <code>{usualPath}</code>
      </Line>
      <Line
        label="Export"
        buttons={<button onClick={() => run(async () => setTold(await exportHosts(userId)))}>Export…</button>}
        note={told.length > 0 && told.map((line, index) => <p key={index}>{plain(line, 1000)}</p>)}
      >
        Hosts as a configuration file
      </Line>
      {error && <p role="alert">{error}</p>}
    </section>
  )
}
