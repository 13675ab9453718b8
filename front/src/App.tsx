import { useEffect } from "react"

import { HostsPage } from "./vault/hosts/HostsPage"
import { forgetHosts, loadHosts } from "./vault/hosts/store"
import { KeysPage } from "./vault/keys/KeysPage"
import { forgetKeys, loadKeys } from "./vault/keys/store"
import { SettingsPage } from "./settings/SettingsPage"
import { loadSettings } from "./settings/store"
import { TerminalTab } from "./sessions/terminal/TerminalTab"
import { forgetSessions, useSessions } from "./sessions/terminal/sessions"
import { VaultScreen } from "./start/VaultScreen"
import { useVault } from "./start/store"
import { Tabs } from "./window/Tabs"
import { TitleBar } from "./window/TitleBar"
import { commandOf } from "./window/shortcuts"
import { carryOut, show, useView } from "./window/store"

export function App() {
  const stage = useVault(({ stage }) => stage)
  const open = stage.at === "open"
  return (
    <>
      <TitleBar>{open ? <Tabs /> : <span className="title">vostel</span>}</TitleBar>
      {open ? <OpenVault key={stage.userId} userId={stage.userId} /> : <VaultScreen stage={stage} />}
    </>
  )
}

function OpenVault({ userId }: { userId: string }) {
  useEffect(() => {
    loadHosts(userId)
    loadKeys(userId)
    loadSettings()
    return () => {
      forgetSessions()
      forgetHosts()
      forgetKeys()
      show("hosts")
    }
  }, [userId])

  useEffect(() => {
    const hear = (event: KeyboardEvent) => {
      const command = commandOf(event)
      if (!command) return
      event.preventDefault()
      carryOut(command)
    }
    window.addEventListener("keydown", hear)
    return () => window.removeEventListener("keydown", hear)
  }, [])

  const shown = useView(({ shown }) => shown)
  const tab = useSessions(({ tabs }) => tabs.find((tab) => tab.id === shown))
  if (tab) return <TerminalTab key={tab.id} tab={tab} />
  if (shown === "keys") return <KeysPage />
  if (shown === "settings") return <SettingsPage userId={userId} />
  return <HostsPage />
}
