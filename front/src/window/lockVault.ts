import { thisWindow } from "../backend"
import { holdKeys } from "../ui/heldKeys"
import { lossOfPanels } from "../ui/pagePanel"
import { ask } from "../ui/questions"
import { countedAll } from "../ui/text"
import { useForwards } from "../sessions/forwards/store"
import { lossOfRecoveryKey } from "../settings/newRecoveryKey"
import { lock } from "../start/store"
import { askMainWindow } from "../vault/home"
import { useWorkspace } from "../workspace/workspace"
import { lossesOf, savesIn } from "./tabActions"

/** In milliseconds. After that, a file whose save is under way counts as unsaved: its host may never respond. */
const patience = 5000

/** Returns the ids of the tabs and panes that would lose something now. */
const losing = () =>
  Object.values(useWorkspace.getState().tabs).flatMap((tab) => (lossesOf([tab]).length ? tab.id : []))

/** Locks the vault, which closes all sessions. */
export async function lockVault() {
  const saves = savesIn(Object.values(useWorkspace.getState().tabs))
  if (saves.length)
    await holdKeys(
      Promise.race([Promise.allSettled(saves), new Promise((resolve) => setTimeout(resolve, patience))]),
    )
  if (!thisWindow.isMain) return askMainWindow({ lock: true })
  const tabs = Object.values(useWorkspace.getState().tabs)
  const sessions = tabs.filter((tab) => tab.status === "connected" && tab.hostId).length
  const forwards = useForwards.getState().tunnels.flatMap(({ forwards }) => forwards).length
  const open = countedAll([sessions, "session"], [forwards, "port forward"])
  const losses = [
    open && `${open} will be closed.`,
    ...lossesOf(tabs),
    lossOfPanels(),
    lossOfRecoveryKey(),
  ].filter((loss) => !!loss)
  const told = new Set(losing())
  if (losses.length && !(await ask({ title: "Lock vault?", text: losses.join(" "), yes: "Lock" }))) return
  // The user may have gone on working in another window while the question was open.
  if (losing().some((id) => !told.has(id))) return lockVault()
  await holdKeys(lock())
}
