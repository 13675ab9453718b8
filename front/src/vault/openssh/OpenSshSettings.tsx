import { useState } from "react"

import type { SectionProps } from "../../settings/SettingsPage"
import { Group } from "../../ui/Form"
import { plain } from "../../ui/text"
import { useAction } from "../../ui/useAction"
import { exportHosts } from "./exportHosts"
import { showTakeOver, usualPath } from "./view"

export function OpenSshSettings({ userId }: SectionProps) {
  const [told, setTold] = useState<string[]>([])
  const { run, error } = useAction()
  return (
    <section>
      <h2>OpenSSH</h2>
      <Group label="Take over">
        <div className="line">
          <code>{usualPath}</code>
          <button onClick={() => run(showTakeOver)}>Look …</button>
        </div>
      </Group>
      <Group label="Export">
        <div className="line">
          <span>Hosts as a configuration file</span>
          <button onClick={() => run(async () => setTold(await exportHosts(userId)))}>Save …</button>
        </div>
        {told.map((line, index) => (
          <small key={index}>{plain(line, 1000)}</small>
        ))}
      </Group>
      {error && <p role="alert">{error}</p>}
    </section>
  )
}
