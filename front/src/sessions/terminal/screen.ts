import { FitAddon } from "@xterm/addon-fit"
import { type ITheme, Terminal } from "@xterm/xterm"
import "@xterm/xterm/css/xterm.css"

import { call, on } from "../../backend"
import type { Palette } from "../../ui/palettes"
import { currentPalette, onThemeChange } from "../../ui/theme"
import { commandOf } from "../../window/shortcuts"

const fontFamily = '"JetBrains Mono Variable", "DejaVu Sans Mono", monospace'
/** The cells are measured when a terminal opens, so the font must be there by then. */
const fontReady = document.fonts.load(`13px ${fontFamily}`)

/** A terminal's screen: what the host prints, and what is typed back. It lives on while its tab is hidden. */
export class Screen {
  private readonly terminal = new Terminal({
    fontFamily,
    fontSize: 13,
    lineHeight: 1.15,
    scrollback: 10_000,
    cursorInactiveStyle: "outline",
    theme: colours(currentPalette()),
  })
  private readonly fit = new FitAddon()
  private readonly element = document.createElement("div")
  private readonly resized = new ResizeObserver(() => this.fill())
  private readonly stopTheme = onThemeChange((palette) => (this.terminal.options.theme = colours(palette)))
  private sessionId = ""
  private live = false
  private stopListening = () => {}
  private unacknowledged = 0

  constructor() {
    this.element.className = "terminal-screen"
    this.terminal.loadAddon(this.fit)
    this.terminal.attachCustomKeyEventHandler((event) => !this.shortcut(event))
    this.terminal.onData((text) => this.send(new TextEncoder().encode(text)))
    this.terminal.onBinary((text) => this.send(Uint8Array.from(text, (letter) => letter.charCodeAt(0))))
    this.terminal.onResize(() => this.tellSize())
  }

  /** Shows the screen inside an element of the page, and gives it the keyboard. */
  async show(place: HTMLElement) {
    place.append(this.element)
    await fontReady
    if (!this.element.isConnected) return
    if (!this.terminal.element) {
      this.terminal.open(this.element)
      this.resized.observe(this.element)
    }
    this.fill()
    if (this.live) this.terminal.focus()
  }

  /** Prints what the session sends. Its first output may come before the connecting call has answered. */
  listen(sessionId: string) {
    this.sessionId = sessionId
    if (this.terminal.buffer.active.cursorX) this.terminal.write("\r\n")
    this.stopListening = on(`ssh-data-${sessionId}`, (bytes) =>
      this.terminal.write(bytes, () => this.acknowledge(bytes.length)),
    )
  }

  /** From now on the session takes input. */
  begin() {
    this.live = true
    this.tellSize()
    this.terminal.focus()
  }

  leave() {
    this.live = false
    this.stopListening()
    // What follows finds the main screen, a visible cursor, and a mouse that nobody listens to.
    this.terminal.write("\x1b[?1049l\x1b[!p\x1b[?1000l\x1b[?1002l\x1b[?1003l")
  }

  dispose() {
    this.leave()
    this.stopTheme()
    this.resized.disconnect()
    this.terminal.dispose()
    this.element.remove()
  }

  async copy() {
    if (this.terminal.hasSelection())
      await call("clipboard-manager.write_text", { text: this.terminal.getSelection() })
  }

  async paste() {
    this.terminal.paste(await call("clipboard-manager.read_text"))
  }

  private shortcut(event: KeyboardEvent): boolean {
    if (event.ctrlKey && event.shiftKey && (event.code === "KeyC" || event.code === "KeyV")) {
      event.preventDefault()
      if (event.type === "keydown") event.code === "KeyC" ? this.copy() : this.paste()
      return true
    }
    return commandOf(event) !== undefined
  }

  /** As large as its place. A hidden screen has none, and keeps its size. */
  private fill() {
    if (this.element.clientHeight) this.fit.fit()
  }

  private send(bytes: Uint8Array) {
    if (this.live) call("ssh_send_data", { sessionId: this.sessionId, data: [...bytes] }).catch(() => {})
  }

  private tellSize() {
    const { cols, rows } = this.terminal
    if (this.live) call("ssh_resize_terminal", { sessionId: this.sessionId, cols, rows }).catch(() => {})
  }

  /** The host may send on as its output is drawn; one answer does for all that was drawn meanwhile. Answers
   *  that are rarer bring the output in larger pieces, and keys have to wait for those. */
  private acknowledge(bytes: number) {
    if (!this.unacknowledged) setTimeout(() => this.sendAcknowledgement())
    this.unacknowledged += bytes
  }

  private sendAcknowledgement() {
    const bytes = this.unacknowledged
    this.unacknowledged = 0
    call("ssh_ack_output", { sessionId: this.sessionId, bytes })
  }
}

function colours({ background, text, accent, ansi }: Palette): ITheme {
  const [black, red, green, yellow, blue, magenta, cyan, white, ...bright] = ansi as string[]
  const [
    brightBlack,
    brightRed,
    brightGreen,
    brightYellow,
    brightBlue,
    brightMagenta,
    brightCyan,
    brightWhite,
  ] = bright
  return {
    background,
    foreground: text,
    cursor: text,
    cursorAccent: background,
    selectionBackground: `${accent}55`,
    ...{ black, red, green, yellow, blue, magenta, cyan, white },
    ...{
      brightBlack,
      brightRed,
      brightGreen,
      brightYellow,
      brightBlue,
      brightMagenta,
      brightCyan,
      brightWhite,
    },
  } as ITheme
}
