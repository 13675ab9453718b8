import type { Terminal } from "@xterm/xterm"

import { drawNow } from "./drawing"
import { coreOf } from "./xtermCore"

/** In bytes. Shells and editors print less than this for a letter. Longer output may be a screen that is drawn in
 *  several parts. */
const longestEcho = 256

/** Draws the output that follows a key press immediately instead of with the next frame, so that typing feels
 *  direct. */
export class Echo {
  private awaited = 0

  constructor(private readonly terminal: Terminal) {}

  /** Enter doesn't count: a command's output comes in several parts, and drawing the first one separately would only
   *  delay the others. */
  typed(text: string) {
    if (text !== "\r") ++this.awaited
  }

  printed(bytes: number) {
    const { coreService } = coreOf(this.terminal)
    if (bytes > longestEcho) this.awaited = 0
    // While a program hides the cursor, it's still drawing.
    if (!this.awaited || coreService.isCursorHidden) return
    --this.awaited
    drawNow(this.terminal)
  }
}
