import type { SectionProps } from "../../settings/SettingsPage"

export function OpenSshSettings(_: SectionProps) {
  return null
}
