import { call } from "../backend"
import { RecoveryWords } from "../start/RecoveryWords"
import { answerRecoveryKey, refreshVaults, useVault } from "../start/store"
import { closeQuestion, openQuestion } from "../ui/questions"
import { until } from "../ui/stores"

const id = "new-recovery-key"

/** Shows a vault's new recovery key until the user confirms it, whatever they open meanwhile. The old key no longer
 *  works, and the new one can't be shown again. */
export function showRecoveryKey(userId: string, words: string) {
  const done = async (isSaved: boolean) => {
    await answerRecoveryKey(userId, isSaved)
    closeQuestion(id)
    await refreshVaults()
  }
  openQuestion({
    id,
    place: "page",
    show: () => (
      <div className="question on-top">
        <RecoveryWords words={words} userId={userId} done={done} />
      </div>
    ),
  })
  until(useVault, ({ stage }) => stage.at !== "open").then(() => closeQuestion(id))
}

/** Shows it again if the page was reloaded before the user has answered. */
export async function showUnsavedRecoveryKey(userId: string) {
  const words = await call("vault.unsaved_recovery_key", { userId }).catch(() => null) // it was just locked
  if (words) showRecoveryKey(userId, words)
}
