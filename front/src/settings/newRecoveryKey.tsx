import { call } from "../backend"
import { RecoveryWords } from "../start/RecoveryWords"
import { refreshVaults, useVault } from "../start/store"
import { closeQuestion, openQuestion, useQuestions } from "../ui/questions"
import { until } from "../ui/stores"

const id = "new-recovery-key"

/** Shows a vault's new recovery key until the user confirms it, whatever they open meanwhile. The old key no longer
 *  works, and the new one can't be shown again. */
export function showRecoveryKey(userId: string, words: string) {
  const done = async (saved: boolean) => {
    if (saved) await call("km_local_vault_confirm_recovery", { userId })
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

/** What would be lost if the vault were locked now, in a sentence. */
export const lossOfRecoveryKey = () =>
  useQuestions.getState().questions.some((question) => question.id === id) &&
  "The new recovery key won’t be shown again."
