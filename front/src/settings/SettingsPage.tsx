import { type ComponentType, useEffect, useLayoutEffect, useRef } from "react"

import { AgentSettings } from "../agents/AgentSettings"
import { ownsKeyboard } from "../ui/keyboard"
import { type PanelContent, PanelInputContext, pagePanel } from "../ui/pagePanel"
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

const panel = pagePanel<PanelContent>("Settings")

export function SettingsPage({ userId }: PageProps) {
  const { shown, input, close } = panel.use()
  const pressed = useRef<HTMLElement>(null)
  useLayoutEffect(() => {
    if (shown) pressed.current?.scrollIntoView({ block: "nearest" })
  }, [shown])
  // The button that opened the panel gets the focus back.
  useEffect(() => {
    if (!shown) pressed.current?.focus()
  }, [shown])
  return (
    <div className="page">
      <div
        className="settings"
        tabIndex={-1}
        {...ownsKeyboard}
        onClickCapture={({ target }) => (pressed.current = target as HTMLElement)}
      >
        {columns.map((sections, index) => (
          <div key={index}>
            {sections.map((Section) => (
              <Section key={Section.name} userId={userId} openPanel={panel.open} />
            ))}
          </div>
        ))}
      </div>
      <PanelInputContext key={input.key} value={input}>
        {shown?.(close)}
      </PanelInputContext>
    </div>
  )
}
