import { Question } from "../../ui/Question"
import { plain } from "../../ui/text"
import { plainName } from "../../ui/paths"
import { type Facts, Version } from "../files/Version"

interface VersionsProps {
  name: string
  place: string
  ours: Facts
  theirs: Facts
  answer: (replace: boolean) => void
}

/** Asks which version to keep of a file that was changed both here and on the host. */
export function Versions({ name, place, ours, theirs, answer }: VersionsProps) {
  return (
    <Question
      title={`${plainName(name)} was also changed on ${place}`}
      state="asks"
      cameByItself // the user has saved the file, and may have typed on
      letsTypeOn
      main={{ label: "Don’t save", keys: "Escape", act: () => answer(false) }}
      danger={{ label: "Replace", act: () => answer(true) }}
    >
      <div className="versions">
        <Version where="Your version, not saved" file={ours} other={theirs} />
        <Version where={`On ${plain(place)}`} file={theirs} other={ours} />
      </div>
    </Question>
  )
}
