import { type ComponentType, useEffect } from "react"

import { useActions } from "../ui/actions"
import { giveKeyboard } from "../ui/keyboard"
import { AgentsPage, AgentsState } from "../agents/AgentsPage"
import { shareWithAgents } from "../agents/shares"
import { ForwardsPage, LostForwards } from "../sessions/forwards/ForwardsPage"
import { openHostAs } from "../sessions/connecting/ConnectAsQuestion"
import { openFiles } from "../sessions/files/sessions"
import { SettingsPage } from "../settings/SettingsPage"
import { useVaultOf, vaultName } from "../start/store"
import { HostsPage } from "../vault/hosts/HostsPage"
import { KeysPage } from "../vault/keys/KeysPage"
import { ReadyUpdate } from "../update/UpdateSettings"
import { useBackups } from "../vault/backup/daily"
import type { PageProps } from "../workspace/pages"
import { keysOf } from "./keys"
import { lockVault } from "./lockVault"
import { openHost, openHostIn } from "./tabActions"
import { type PageName, goHome, pageKeys, useHome } from "../vault/home"
import "./Home.css"

interface Page {
  title: string
  Page: ComponentType<PageProps>
  /** A short note for the navigation, visible from all pages. */
  Note?: ComponentType
}

const pages: Record<PageName, Page> = {
  hosts: { title: "Hosts", Page: HostsPage },
  keys: { title: "Keys", Page: KeysPage },
  forwards: { title: "Forwards", Page: ForwardsPage, Note: LostForwards },
  agents: { title: "AI agents", Page: AgentsPage, Note: AgentsState },
  settings: { title: "Settings", Page: SettingsPage, Note: SettingsNote },
}

function SettingsNote() {
  const noBackup = useBackups(({ failed }) => !!failed)
  return noBackup ? <small className="failed">no backup</small> : <ReadyUpdate />
}

const ways = Object.entries(pages).map(([name, { title }]) => {
  const page = name as PageName
  return { label: title, keys: pageKeys[page], act: () => goHome(page) }
})

/** The window while no tab is open: hosts, keys, port forwards, AI agents and settings. */
export function Home({ userId }: { userId: string }) {
  const { page } = useHome()
  const vault = useVaultOf(userId)
  const { Page } = pages[page]
  const actions = useActions(() => [ways])
  // A panel that has just been opened already has the focus.
  useEffect(() => void (document.activeElement?.closest(".panel") || giveKeyboard()), [page])
  return (
    <main className="home" ref={actions}>
      <nav aria-label="Pages">
        {Object.entries(pages).map(([name, { title, Note }]) => (
          <a
            key={name}
            role="button"
            aria-current={name === page && "page"}
            title={pageKeys[name as PageName]}
            onMouseDown={() => useHome.setState({ page: name as PageName })}
          >
            {title} {Note && <Note />}
          </a>
        ))}
        <footer>
          {vault && vaultName(vault)}
          <button className="plain" tabIndex={-1} title={keysOf(lockVault)} onClick={lockVault}>
            Lock
          </button>
        </footer>
      </nav>
      <Page
        {...{ userId, openHost, openHostIn, openFiles, shareWithAgents }}
        openHostAs={(id) => openHostAs(id, openHost)}
      />
    </main>
  )
}
