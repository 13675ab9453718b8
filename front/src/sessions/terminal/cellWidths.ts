import { UnicodeGraphemesAddon } from "@xterm/addon-unicode-graphemes"
import type { IUnicodeVersionProvider, Terminal } from "@xterm/xterm"

import { coreOf } from "./xtermCore"

/** The most marks that are shown on a character. */
const mostMarks = 16
const joining = /^[\p{Mn}\p{Me}\p{Cf}\u1160-\u11ff]$/u
/** Emoji that are two cells wide. The library's table lacks those since 2021. */
const emoji = /^(?!\p{Regional_Indicator})\p{Emoji_Presentation}$/u
/** In these, characters are drawn as one, which is narrower than their cells. */
const drawnAsOne = /\u200d|\p{Emoji_Modifier}/u
/** Format characters that are visible. */
const drawn = /^[\xad\u0600-\u0605\u06dd\u070f\u08e2]$/

// The library's encoding of a character's properties: the number of marks joined so far, the width, and whether it
// joins the character before it.
const properties = (marks: number, width: number, joins: boolean) =>
  (marks << 3) | (width << 1) | Number(joins)
const widthOf = (properties: number) => (properties >> 1) & 3
const narrow = properties(0, 1, false)

/** The library's own table of widths. We don't use the library's joining, as it gives accents cells of their own. */
const table = (() => {
  const versions: Record<string, IUnicodeVersionProvider> = {}
  const unicode = { register: (version: IUnicodeVersionProvider) => (versions[version.version] = version) }
  new UnicodeGraphemesAddon().activate({ unicode } as unknown as Terminal)
  return versions["15"]!
})()

const known = new Uint8Array(0x110000)

/** Returns how many cells a character takes, as programs on hosts count them. 0 means that it joins the character
 *  before it. */
function cells(code: number): 0 | 1 | 2 {
  if (!known[code]) {
    const character = String.fromCodePoint(code)
    const joins = joining.test(character) && !drawn.test(character)
    known[code] = 1 + (joins ? 0 : emoji.test(character) ? 2 : widthOf(table.charProperties(code, 0)))
  }
  return (known[code]! - 1) as 0 | 1 | 2
}

/** Drops excess combining marks. Given cells of their own, they would form one endless character, and the web view
 *  takes minutes to draw a screen full of that. */
function limitMarks(terminal: Terminal) {
  const handler = coreOf(terminal)._inputHandler
  const print = handler.print.bind(handler)
  let marks = 0
  handler.print = (codes, start, end) => {
    let kept = start
    for (let at = start; at < end; ++at) {
      const code = codes[at]!
      marks = code < 0x300 || cells(code) ? 0 : marks + 1
      if (marks <= mostMarks) codes[kept++] = code
    }
    if (kept > start) print(codes, start, kept)
  }
}

/** Makes a terminal use these widths, and limits the number of marks on a character. */
export function countCells(terminal: Terminal) {
  limitMarks(terminal)
  const { unicode } = terminal
  unicode.register({
    version: "wcwidth",
    wcwidth: cells,
    charProperties(code, before) {
      if (code < 0x300) return narrow
      const width = cells(code)
      const marks = before >> 3
      if (width === 0 && before && marks < mostMarks) return properties(marks + 1, widthOf(before), true)
      return properties(0, width || 1, false)
    },
  })
  unicode.activeVersion = "wcwidth"
}

/** Keeps text behind such characters in its columns. Call it once the terminal is shown. */
export function keepColumns(terminal: Terminal) {
  const rows = coreOf(terminal)._renderService!._renderer.value._rowFactory
  const create = rows.createRow.bind(rows)
  rows.createRow = (...row) => {
    const parts = create(...row)
    for (const part of parts) {
      const text = part.textContent!
      if (!drawnAsOne.test(text)) continue
      const width = [...text].reduce((sum, letter) => sum + cells(letter.codePointAt(0)!), 0)
      part.style.width = `${width * row[7]}px`
    }
    return parts
  }
}
