import type { Terminal } from "@xterm/xterm"

import { coreOf } from "./output"

/** In bytes. A shell or an editor prints less for a letter; who prints more may draw the screen in several pieces. */
const longest = 256

/** Draws what a program prints for a key at once: who types shouldn't wait for the next frame. */
export class Answers {
  private awaited = 0

  constructor(private readonly terminal: Terminal) {}

  /** A command is answered in several pieces, and a frame for the first would only delay the others. */
  typed(text: string) {
    if (text !== "\r") ++this.awaited
  }

  printed(bytes: number) {
    const { coreService, _renderService } = coreOf(this.terminal)
    if (bytes > longest) this.awaited = 0
    // A program that has hidden the cursor isn't done yet.
    if (!this.awaited || coreService.isCursorHidden || !_renderService) return
    --this.awaited
    _renderService._renderDebouncer.dispose() // the next frame has nothing to draw any more
    _renderService._renderDebouncer._innerRefresh()
  }
}
