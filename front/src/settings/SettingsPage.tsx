import { type ComponentType, type ReactNode, useState } from "react"

import { UpdateSettings } from "../update/UpdateSettings"
import { BackupSettings } from "../vault/backup/BackupSettings"
import { OpenSshSettings } from "../vault/openssh/OpenSshSettings"
import type { PageProps } from "../window/Home"
import { Appearance, Logs, Ssh } from "./sections"
import { VaultSettings } from "./VaultSettings"
import "./Settings.css"

export interface SectionProps {
  userId: string
  /** Shows a panel beside the settings; nothing closes it. */
  openPanel: (panel: ReactNode) => void
}

/** What stands in the columns. */
const columns: ComponentType<SectionProps>[][] = [
  [Appearance, Ssh, Logs, VaultSettings],
  [BackupSettings, OpenSshSettings, UpdateSettings],
]

export function SettingsPage({ userId }: PageProps) {
  const [panel, openPanel] = useState<ReactNode>(null)
  return (
    <div className="page">
      <div className="settings">
        {columns.map((sections, index) => (
          <div key={index}>
            {sections.map((Section) => (
              <Section key={Section.name} userId={userId} openPanel={openPanel} />
            ))}
          </div>
        ))}
      </div>
      {panel}
    </div>
  )
}
