import type { SectionProps } from "../../settings/SettingsPage"

export function BackupSettings(_: SectionProps) {
  return null
}
