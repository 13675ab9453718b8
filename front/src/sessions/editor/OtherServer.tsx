import { Question } from "../../ui/Question"
import { plain } from "../../ui/text"
import { plainName } from "../../ui/paths"

interface OtherServerProps {
  name: string
  place: string
  /** The addresses of the server that the file is from, and of the one that it would be saved on. */
  before: string
  now: string
  answer: (save: boolean) => void
}

/** Asks before a file is saved on another server than the one it's from, as its host's address was edited. */
export function OtherServer({ name, place, before, now, answer }: OtherServerProps) {
  return (
    <Question
      title={`The address of ${plain(place)} has changed`}
      state="asks"
      cameByItself // the user has saved the file, and may have typed on
      letsTypeOn
      main={{ label: "Don’t save", keys: "Escape", act: () => answer(false) }}
      danger={{ label: "Save", act: () => answer(true) }}
    >
      <p className="quiet">
        You opened {plainName(name)} on {plain(before)}. Saving will replace the file on {plain(now)}.
      </p>
    </Question>
  )
}
