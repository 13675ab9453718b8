import type { Terminal } from "@xterm/xterm"

import { coreOf } from "./xtermCore"

/** Moves the cursor below all text, where a notice or a new session begins: the former one may have left it above other
 *  lines. The sequence is our own. The back end writes it, too: see `OutputHistory::begin_with`. */
export const belowText = "\x1b[?E"

/** Adds control sequences that the library lacks. `reverse` swaps light and dark, as `tput flash` does for a moment. */
export function addSequences(terminal: Terminal, reverse: (on: boolean) => void) {
  const { parser } = terminal
  parser.registerCsiHandler({ prefix: "?", final: "E" }, () => {
    const { active } = terminal.buffer
    const hasText = (row: number) => /\S/.test(active.getLine(active.baseY + row)!.translateToString())
    let last = terminal.rows - 1
    while (last >= active.cursorY && !hasText(last)) --last
    for (let rows = last + 1 - active.cursorY; rows > 0; --rows) coreOf(terminal)._inputHandler.nextLine()
    return true
  })

  for (const final of ["h", "l"])
    parser.registerCsiHandler({ prefix: "?", final }, (modes) => {
      if (modes.includes(5)) reverse(final === "h")
      return false
    })
  parser.registerEscHandler({ final: "c" }, () => {
    reverse(false)
    return false
  })
}
