import { type ComponentType, type ReactNode, useLayoutEffect, useRef, useState } from "react"

import { AgentSettings } from "../agents/AgentSettings"
import { ownsKeyboard } from "../ui/keyboard"
import { UpdateSettings } from "../update/UpdateSettings"
import { BackupSettings } from "../vault/backup/BackupSettings"
import { OpenSshSettings } from "../vault/openssh/OpenSshSettings"
import type { PageProps, SectionProps } from "../workspace/pages"
import { Appearance, Logs, Ssh } from "./sections"
import { VaultSettings } from "./VaultSettings"
import "./Settings.css"

/** The sections, column by column. */
const columns: ComponentType<SectionProps>[][] = [
  [Appearance, Ssh, Logs, VaultSettings],
  [AgentSettings, BackupSettings, OpenSshSettings, UpdateSettings],
]

export function SettingsPage({ userId }: PageProps) {
  const [panel, setPanel] = useState<ReactNode>(null)
  // The button that opened the panel gets the focus back when the panel closes.
  const pressed = useRef<Element>(null)
  const openPanel = (panel: ReactNode) => {
    setPanel(panel)
    if (!panel) setTimeout(() => (pressed.current as HTMLElement | null)?.focus())
  }
  useLayoutEffect(() => {
    if (panel) pressed.current?.scrollIntoView({ block: "nearest" })
  }, [panel])
  return (
    <div className="page">
      <div
        className="settings"
        tabIndex={-1}
        {...ownsKeyboard}
        onClickCapture={({ target }) => (pressed.current = target as Element)}
      >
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
