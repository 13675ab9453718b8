import { Question } from "../../ui/Question"
import { moment, plain, sizeText } from "../../ui/text"
import { plainName } from "../files/names"

interface Version {
  size?: number
  /** Seconds since 1970. */
  modified?: number
}

interface VersionsProps {
  name: string
  place: string
  ours: Version
  theirs: Version
  answer: (replace: boolean) => void
  here: boolean
}

/** Asks which version of a file shall stay that has changed in two places. */
export function Versions({ name, place, ours, theirs, answer, here }: VersionsProps) {
  const oursIsNewer = (ours.modified ?? 0) > (theirs.modified ?? 0)
  return (
    <Question
      title={`${plainName(name)} has changed on ${place} too`}
      state="asks"
      here={here}
      main={{ label: "Don’t save", keys: "Escape", act: () => answer(false) }}
      danger={{ label: "Replace", act: () => answer(true) }}
    >
      <div className="versions">
        <Card where="Here, not saved" version={ours} newer={oursIsNewer} />
        <Card where={`On ${plain(place)}`} version={theirs} newer={!oursIsNewer} />
      </div>
    </Question>
  )
}

function Card({ where, version, newer }: { where: string; version: Version; newer: boolean }) {
  const { size, modified } = version
  return (
    <p>
      <small>{where}</small>
      {size !== undefined && <b>{sizeText(size)}</b>}
      <span>
        {modified !== undefined && moment(modified * 1000)} {newer && <span className="quiet">newer</span>}
      </span>
    </p>
  )
}
