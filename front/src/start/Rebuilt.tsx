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
        title="The vault database was damaged"
        state="changed"
        main={{ label: "OK", keys: "Escape", act: done }}
      >
        <p className="quiet">
          vostel repaired it with everything it could still read. Check that all your vaults are there, with
          their hosts, folders, keys and identities. To get missing items back, restore a backup in Settings ›
          Backups.
        </p>
      </Question>
    ),
  })
}
