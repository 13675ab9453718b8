import type { Terminal } from "@xterm/xterm"

/** Knows whether a terminal holds half a line that was typed there, by what its screen shows. Keys alone don't tell:
 *  pagers and menus take a letter without Enter. */
export class TypedLine {
  /** The last text that was typed here. Terminals that received the same last text hold the same line. */
  last = {}
  /** What has been typed since the line was begun; only its beginning matters. */
  private typed = ""
  private isEchoed = true
  /** The text at the cursor when the line was begun. */
  private prompt = ""
  private readonly prompts = new Set<string>()

  constructor(private readonly terminal: Terminal) {}

  type(text: string) {
    if (!this.isHalf()) {
      this.typed = ""
      this.prompt = this.atCursor()
      if (!this.isFullScreen()) this.prompts.add(this.prompt.trimEnd())
    }
    this.typed = /[\r\x03]$/.test(text) ? "" : (this.typed + text).replace(/^ +/, "").slice(0, 2)
    this.isEchoed = text < " " || text === "\x7f"
  }

  print() {
    this.isEchoed = true
  }

  /** Forgets the line, as a new session doesn't have it. */
  reset() {
    this.last = {}
    this.typed = ""
  }

  isHalf() {
    if (!this.typed) return false
    const text = this.atCursor().trimEnd()
    const prompt = this.prompt.trimEnd()
    const isBehindPrompt = text !== prompt && text.startsWith(prompt)
    // tmux has shells, too. Editors rarely have two spaces behind such a sign.
    if (this.isFullScreen()) return isBehindPrompt && /[$#%>❯] {2}$/.test(this.prompt)
    if (!this.isEchoed) return true // a password, or the host is slow
    if (text === prompt || (text && this.prompts.has(text))) return false
    // A program that waited for any key has gone on, or Escape has changed the prompt.
    const wasKey = this.typed.length === 1 && this.typed >= "\x1b"
    return isBehindPrompt || !wasKey
  }

  private isFullScreen() {
    return this.terminal.buffer.active.type === "alternate"
  }

  /** Returns the line up to the cursor, as far as it's on the screen, and the character at it. What follows may be a
   *  suggestion or a right prompt. Numbers are all the same, since prompts show times and count commands. */
  private atCursor() {
    const { active } = this.terminal.buffer
    let row = active.baseY + active.cursorY
    let text = active.getLine(row)!.translateToString(false, 0, active.cursorX + 1)
    while (row > active.baseY && active.getLine(row)!.isWrapped)
      text = active.getLine(--row)!.translateToString() + text
    return text.replace(/\d+/g, "0")
  }
}
