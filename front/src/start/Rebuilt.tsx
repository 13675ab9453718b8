import { Question } from "../ui/Question"
import { closeQuestion, openQuestion } from "../ui/questions"

const id = "rebuilt"

/** Says that the database of the vaults was damaged, once in each run of the program. */
export function tellRebuilt() {
  if (globalThis.sessionStorage?.getItem(id)) return
  const done = () => {
    globalThis.sessionStorage?.setItem(id, "told")
    closeQuestion(id)
  }
  openQuestion({
    id,
    place: "page",
    show: () => (
      <Question
        title="The vaults’ database was damaged"
        state="changed"
        main={{ label: "I will check", keys: "Escape", act: done }}
      >
        <p className="quiet">
          It was rebuilt from what could be read. Check that your vaults are all there, and in each of them
          the hosts, folders, keys and identities. What is missing comes back from a backup: Settings,
          Backups.
        </p>
      </Question>
    ),
  })
}
