import { type StreamParser, StreamLanguage } from "@codemirror/language"

interface Position {
  /** Whether the next word is the directive's name. */
  first: boolean
}

/** Highlights configuration files that consist of directives: a name and its values. A directive ends with its line, or
 *  with a delimiter. */
const directives = (byLine: boolean): StreamParser<Position> => ({
  name: byLine ? "configuration" : "nginx",
  startState: () => ({ first: true }),
  token(stream, position) {
    if (byLine && stream.sol()) {
      position.first = true
      if (stream.match(/^\s*;.*/)) return "comment"
      if (stream.match(/^\s*\[.*\]\s*$/)) return "heading"
    }
    if (stream.eatSpace()) return null
    if (stream.match(/^#.*/)) return "comment"
    if (!byLine && stream.match(/^[;{}]/)) {
      position.first = true
      return null
    }
    const { first } = position
    position.first = false
    if (stream.match(/^"(?:[^"\\]|\\.)*"?|^'(?:[^'\\]|\\.)*'?/)) return "string"
    if (stream.match(/^\$\w+|^\$\{\w+\}/)) return "string"
    if (stream.match(/^\d+[a-z%]{0,2}(?=[\s;,]|$)/i)) return "number"
    if (stream.match(/^[^\s;{}"'$=:,]+/)) return first ? "keyword" : null
    stream.next()
    return null
  },
  languageData: { commentTokens: { line: "#" } },
})

/** For nginx, whose directives end with ";". */
export const nginx = StreamLanguage.define(directives(false))
/** For sshd, systemd and most others, whose directives end with the line. */
export const configuration = StreamLanguage.define(directives(true))
