import type { FileEntry } from "../../backend"
import { plainName } from "../../ui/paths"

/** The number of characters at the end of a long name that are always visible: often only they differ between names. */
const endLength = 12

/** Matches what would look like nothing: control characters, and spaces beside them or at the ends. */
const invisible = /((?:(?<! ) +)?[\0-\x1f]+ *|^ +|(?<! ) +$)/

/** As word processors show them. Many systems have no font for "␊" and "␉". */
const signs: Record<string, string> = { " ": "·", "\t": "→", "\n": "¶" }

interface Character {
  text: string
  /** Whether it stands for an invisible character. */
  isSign: boolean
}

/** Returns a name as lists show it. */
export const charactersOf = (name: string): Character[] =>
  name.split(invisible).flatMap((part, index) => {
    const isSign = index % 2 === 1
    const texts = isSign ? [...part].map((character) => signs[character] ?? "�") : [...plainName(part, 255)]
    return texts.map((text) => ({ text, isSign }))
  })

const draw = (characters: Character[]) =>
  characters.some(({ isSign }) => isSign)
    ? characters.map(({ text, isSign }, index) => (isSign ? <i key={index}>{text}</i> : text))
    : characters.map(({ text }) => text).join("")

/** A file's name in a list. If there isn't enough room, the middle is cut. */
export function FileName({ entry: { name, isDir } }: { entry: FileEntry }) {
  const characters = charactersOf(name)
  const start = characters.slice(0, characters.length > 2 * endLength ? -endLength : undefined)
  const Part = isDir ? "b" : "span"
  return (
    <>
      <Part className="beginning">{draw(start)}</Part>
      {start.length < characters.length && <Part>{draw(characters.slice(-endLength))}</Part>}
      {isDir && "/"}
    </>
  )
}
