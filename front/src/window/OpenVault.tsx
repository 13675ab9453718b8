import { on, thisWindow } from "../backend"
import { useEffect, useLayoutEffect } from "react"

import { pointToApprovals } from "../agents/Approvals"
import { followAgents } from "../agents/follow"
import { holdKeys, holdKeysUntil } from "../ui/heldKeys"
import { oneAtATime } from "../ui/oneAtATime"
import { noteInput } from "../ui/pagePanel"
import { until } from "../ui/stores"
import { followBackups } from "../vault/backup/daily"
import { followNames } from "../vault/hosts/distinctName"
import { forgetHosts, loadHosts, useHosts } from "../vault/hosts/store"
import { forgetKeys, loadKeys } from "../vault/keys/store"
import { tellFoundDamage } from "../start/rebuilt"
import { showUnsavedRecoveryKey } from "../settings/newRecoveryKey"
import { loadSettings } from "../settings/store"
import { followEditors } from "../sessions/editor/editors"
import { followTitles } from "../sessions/editor/titles"
import { followFiles } from "../sessions/files/sessions"
import { followClipboard } from "../sessions/files/clipboard"
import { followTransfers } from "../sessions/files/transfers"
import { ForwardQuestions } from "../sessions/forwards/ForwardQuestions"
import { followForwards } from "../sessions/forwards/store"
import { followTerminals } from "../sessions/terminal/terminals"
import { Home } from "./Home"
import { Panes } from "./Panes"
import { Strip } from "./Strip"
import { TitleBar } from "./TitleBar"
import { lockVault } from "./lockVault"
import { hearDrags } from "./drag"
import { followHomeRequests } from "../vault/home"
import { followKeys } from "./keys"
import { followWorkspace, useWorkspace, windowIn, windowNow, windowTitle } from "../workspace/workspace"

/** The window while a vault is open. Shows home or a tab. */
export function OpenVault({ userId }: { userId: string }) {
  // The user may type the name of a host right after the password, so keys wait until the hosts are loaded. The tab of
  // another window comes only after the window has the focus, and a spare window may wait for it for hours.
  useLayoutEffect(() => {
    if (!thisWindow.isMain)
      return holdKeysUntil(until(useWorkspace, (state) => !!windowIn(state).activeTabId))
    const isThere = until(useWorkspace, ({ version }) => version >= 0)
    holdKeys(Promise.all([isThere, until(useHosts, ({ loading }) => !loading)]))
  }, [])
  useEffect(() => {
    const load = oneAtATime(() => Promise.all([loadHosts(userId), loadKeys(userId)]))
    const loaded = load()
    loadSettings()
    const stops = [
      followWorkspace(),
      followTerminals(),
      followFiles(),
      followEditors(),
      followTransfers(),
      followClipboard(),
      followForwards(),
      followKeys(),
      hearDrags(),
      followHomeRequests(lockVault),
      on("entries-changed", ({ by }) => void (by !== windowNow().label && load())),
    ]
    // Only the main window does this, as it exists as long as any window does.
    if (thisWindow.isMain) {
      stops.push(followAgents(), followBackups(userId), followNames(), followTitles())
      showUnsavedRecoveryKey(userId)
      loaded.then(tellFoundDamage)
      noteInput() // a page that was loaded again has lost what it had
    } else stops.push(pointToApprovals())
    return () => {
      stops.forEach((stop) => stop())
      forgetHosts()
      forgetKeys()
      document.title = "vostel"
    }
  }, [userId])

  const known = useWorkspace(({ version }) => version >= 0)
  const tab = useWorkspace((state) => state.tabs[windowIn(state).activeTabId ?? ""])
  const title = windowTitle(tab)
  useEffect(() => {
    if (known) document.title = title
  }, [known, title])
  return (
    <>
      <TitleBar menu>
        <Strip />
      </TitleBar>
      {tab && <Panes key={tab.id} tab={tab} />}
      {!tab && known && thisWindow.isMain && <Home userId={userId} />}
      <ForwardQuestions />
    </>
  )
}
