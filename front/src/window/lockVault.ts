import { thisWindow } from "../backend"
import { holdKeys } from "../ui/heldKeys"
import { ask } from "../ui/questions"
import { countedAll } from "../ui/text"
import { useForwards } from "../sessions/forwards/store"
import { lock } from "../start/store"
import { askMainWindow } from "../vault/home"
import { useWorkspace } from "../workspace/workspace"
import { lossesWith, savesIn } from "./tabActions"

/** In milliseconds. After that, a file whose save is under way counts as unsaved: its host may never respond. */
const longestSave = 5000

/** Locks the vault, which closes all sessions. */
export async function lockVault() {
  const saves = savesIn(Object.values(useWorkspace.getState().tabs))
  if (saves.length)
    await holdKeys(
      Promise.race([Promise.allSettled(saves), new Promise((resolve) => setTimeout(resolve, longestSave))]),
    )
  if (!thisWindow.isMain) return askMainWindow({ lock: true })
  const tabs = Object.values(useWorkspace.getState().tabs)
  const sessions = tabs.filter((tab) => tab.status === "connected" && tab.hostId).length
  const forwards = useForwards.getState().tunnels.flatMap(({ forwards }) => forwards).length
  const open = countedAll([sessions, "session"], [forwards, "port forward"])
  const told = await lossesWith()
  const losses = [...(open ? [`${open} will be closed.`] : []), ...told]
  if (losses.length && !(await ask({ title: "Lock vault?", text: losses.join(" "), yes: "Lock" }))) return
  // The user may have gone on working in another window while the question was open.
  if ((await lossesWith()).some((loss) => !told.includes(loss))) return lockVault()
  await holdKeys(lock())
}
