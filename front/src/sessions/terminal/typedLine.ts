import type { Terminal } from "@xterm/xterm"

/** Knows whether a terminal holds half a line that was typed there, by what its screen shows. Keys alone don't tell:
 *  pagers and menus take a letter without Enter. In case of doubt there is none, as a terminal that holds one may be left
 *  out while the user types in all panes. */
export class TypedLine {
  /** The last text that was typed here. Terminals that received the same last text hold the same line. */
  last = {}
  /** The first key since the line was begun. */
  private first = ""
  /** The text before the cursor then. */
  private prompt = ""

  constructor(private readonly terminal: Terminal) {}

  type(text: string) {
    if (!this.isHalf()) {
      this.first = text
      this.prompt = this.beforeCursor()
    }
    if (/[\r\x03]$/.test(text)) this.first = ""
  }

  /** Forgets the line, as a new session doesn't have it. */
  reset() {
    this.last = {}
    this.first = ""
  }

  isHalf() {
    if (!this.first) return false
    // tmux has shells, too. Editors rarely have such a sign before the cursor.
    const isFullScreen = this.terminal.buffer.active.type === "alternate"
    if (isFullScreen && !/[$#%>❯] $/.test(this.prompt)) return false
    // The character at the cursor counts, too: the cursor may be at the beginning of the line.
    const line = this.beforeCursor(1)
    if (!line.startsWith(this.prompt)) return false // a program has taken the key and printed something else
    const typed = line.slice(this.prompt.length).trim()
    return this.prompt.trim() ? !!typed : !!typed && typed.startsWith(this.first.trim()[0] ?? "\0")
  }

  /** Returns the line as far as it's on the screen. */
  private beforeCursor(more = 0) {
    const { active } = this.terminal.buffer
    let row = active.baseY + active.cursorY
    let text = active.getLine(row)!.translateToString(false, 0, active.cursorX + more)
    while (row > active.baseY && active.getLine(row)!.isWrapped)
      text = active.getLine(--row)!.translateToString() + text
    return text
  }
}
