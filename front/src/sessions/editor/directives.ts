import { type StreamParser, StreamLanguage } from "@codemirror/language"

interface Position {
  /** The next word says what the rest is about. */
  first: boolean
}

/** Configurations of directives, each a word and what it's set to. They end with their line, or with signs. */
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

/** Of nginx, where they end with ";". */
export const nginx = StreamLanguage.define(directives(false))
/** Of sshd, systemd and most others, where they end with their line. */
export const configuration = StreamLanguage.define(directives(true))
