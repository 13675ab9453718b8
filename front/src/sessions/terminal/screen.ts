import { FitAddon } from "@xterm/addon-fit"
import { type ITheme, Terminal } from "@xterm/xterm"
import "@xterm/xterm/css/xterm.css"

import { type SessionEnd, call, on } from "../../backend"
import type { Palette } from "../../ui/palettes"
import { currentPalette, onThemeChange } from "../../ui/theme"
import { Answers } from "./answers"
import { addBoxFont } from "./boxFont"
import { contrastInverseText, drawRarely, leaveFieldAlone } from "./drawing"
import { sendMissingKeys } from "./missingKeys"
import { sendCompositions } from "./composing"
import { openLinks } from "./links"
import { boundWork, coreOf, countCells } from "./output"
import { reportedFolder } from "./folder"
import { useScreenReader } from "./screenReader"
import { Search } from "./search"
import { offerWholeSelection } from "./selecting"
import { useTextSize } from "./textSize"

const fontFamily = '"JetBrains Mono Variable", "Terminal Boxes", "DejaVu Sans Mono", monospace'
/** The cells are measured when a terminal opens, so the font must be there by then. */
const fontReady = Promise.all([addBoxFont("Terminal Boxes"), document.fonts.load(`13px ${fontFamily}`)])

/** The page can answer a key between two pieces, also while it draws a long history. Short lines take the longest. */
const piece = 32 * 1024

/** In fewer columns a notice needs more lines. */
const narrow = 72

interface Listener {
  /** Somebody has typed this here. */
  typed: (text: string) => void
  /** This is for the host. */
  send: (bytes: Uint8Array) => void
  resized: () => void
  ended: (end: SessionEnd | null) => void
  /** The shell has said which folder it's in. */
  movedTo: (folder: string) => void
}

/** A terminal's screen: what the host prints, and what is typed back. It lives on while its tab is hidden. */
export class Screen {
  private readonly terminal = new Terminal({
    allowProposedApi: true,
    fontFamily,
    fontSize: useTextSize.getState().value,
    scrollback: 10_000, // the back end leaves out what couldn't be seen: see `Backlog`
    cursorInactiveStyle: "outline",
    screenReaderMode: useScreenReader.getState().value,
    minimumContrastRatio: 4.5, // some bright colours are too pale on a light ground
    theme: colours(currentPalette()),
  })
  readonly search = new Search(this.terminal)
  private readonly answers = new Answers(this.terminal)
  private readonly fit = new FitAddon()
  private readonly element = document.createElement("div")
  private readonly resized = new ResizeObserver(() => this.fill())
  private readonly stops = [
    onThemeChange((palette) => this.colour(palette)),
    useTextSize.subscribe(({ value }) => {
      this.terminal.options.fontSize = value
      this.fill()
    }),
    useScreenReader.subscribe(({ value }) => (this.terminal.options.screenReaderMode = value)),
  ]
  private sessionId = ""
  private stopListening = () => {}
  private unacknowledged = 0
  private redrawing = false
  /** Whether the session has printed, and with it got a cursor. From then on that's the host's. */
  private begun = false
  private typedTo = false

  constructor(private readonly tell: Listener) {
    this.element.className = "terminal-screen"
    const { terminal } = this
    terminal.loadAddon(this.fit)
    terminal.write("\x1b[?25l") // no cursor before there is something to type into
    boundWork(terminal)
    countCells(terminal)
    sendCompositions(terminal, this.element)
    sendMissingKeys(terminal)
    openLinks(terminal)
    reportedFolder(terminal, tell.movedTo)

    // The library says that somebody types just before it says what.
    let typed = false
    const { coreService } = coreOf(terminal)
    coreService.onUserInput(() => (typed = true))
    coreService.isCursorInitialized = true // it shows also where nobody has typed yet
    terminal.onData((text) => {
      const report = text.startsWith("\x1b[<") // of the mouse, which is over this screen only
      if (typed && !report) tell.typed(text)
      else if (!this.redrawing) this.send(text) // its answers to old questions have been given before
      typed = false
    })
    terminal.onBinary((text) => tell.send(Uint8Array.from(text, (letter) => letter.charCodeAt(0))))
    terminal.onResize(tell.resized)
  }

  /** Shows the screen inside an element of the page. */
  async show(place: HTMLElement) {
    place.append(this.element)
    // What is taken out of the page with the keyboard isn't told that it has lost it.
    if (this.terminal.element?.matches(".focus"))
      this.terminal.textarea!.dispatchEvent(new FocusEvent("blur"))
    await fontReady
    if (!this.element.isConnected) return
    if (!this.terminal.element) {
      this.terminal.open(this.element)
      contrastInverseText(this.terminal)
      drawRarely(this.terminal, () => this.isBesideTyping())
      leaveFieldAlone(this.terminal)
      offerWholeSelection(this.terminal)
      this.terminal.textarea!.tabIndex = -1 // Tab in another pane leads to no shell
      this.resized.observe(this.element)
    }
    this.fill()
  }

  focus() {
    this.terminal.focus()
  }

  get size() {
    const { cols, rows } = this.terminal
    return { cols, rows }
  }

  /** Whether the mouse is the program's. Shift and a click are ours all the same. */
  givesMouseAway() {
    return this.terminal.modes.mouseTrackingMode !== "none"
  }

  /** Prints what a new session sends, below what is there. */
  listen(sessionId: string) {
    this.stopListening()
    this.sessionId = sessionId
    this.begun = false
    const stops = [
      on(`ssh-data-${sessionId}`, (bytes) => (bytes.length ? this.print(bytes) : this.redraw(sessionId))),
      on(`ssh-disconnected-${sessionId}`, (end) => this.end(end)),
    ]
    this.stopListening = () => stops.forEach((stop) => stop())
  }

  /** Draws what a session has printed until now, and goes on with it. */
  async redraw(sessionId: string) {
    this.stopListening()
    this.redrawing = true
    const drawn = new Promise<void>((resolve) => {
      this.stopListening = on(`ssh-history-${sessionId}`, (bytes) => {
        this.listen(sessionId) // only now: what has come before is in the history
        this.terminal.reset()
        this.print(bytes, resolve)
      })
    })
    const { ended } = await call("ssh_get_session_history", { sessionId, asEvent: true })
    await drawn
    this.redrawing = false
    if (ended) this.end(ended)
    else call("ssh_ack_output", { sessionId, bytes: 0 })
  }

  /** Lines of the screen for a notice, which isn't the host's. They scroll with it. */
  lines(): HTMLElement {
    const { cols, rows } = this.size
    const height = Math.min(cols < narrow ? 6 : 3, rows - 1) // its first line has to stay on the screen
    const place = document.createElement("div")
    place.className = "notice-place"
    const { terminal } = this
    terminal.write("", () => {
      terminal.write(terminal.buffer.active.cursorX ? "\r\n" : "", () => {
        const marker = terminal.registerMarker(0)
        const decoration = terminal.registerDecoration({ marker, height, width: 1, layer: "top" })
        decoration?.onRender((element) => place.parentNode === element || element.append(place))
      })
      terminal.write("\r\n".repeat(height))
    })
    return place
  }

  dispose() {
    this.stopListening()
    this.stops.forEach((stop) => stop())
    this.resized.disconnect()
    this.terminal.dispose()
    this.element.remove()
  }

  /** Whether a program shows itself on a screen of its own, which scrolls nowhere. */
  isFullScreen() {
    return this.terminal.buffer.active.type === "alternate"
  }

  /** Drops all lines but the one that is being typed. */
  clear() {
    this.terminal.clear()
  }

  selection() {
    return this.terminal.getSelection()
  }

  /** Shows that what is typed elsewhere comes here too. */
  showTypedTo(typedTo: boolean) {
    this.typedTo = typedTo
    this.terminal.options.cursorInactiveStyle = typedTo ? "block" : "outline"
    this.colour(currentPalette())
  }

  /** Whether the user types here too, but looks at another pane. */
  private isBesideTyping() {
    return this.typedTo && !this.terminal.element?.matches(".focus")
  }

  private colour(palette: Palette) {
    const theme = colours(palette)
    this.terminal.options.theme = this.typedTo ? { ...theme, cursor: theme.yellow! } : theme
  }

  /** Sends what was typed, here or in another pane. */
  type(text: string) {
    if (!this.isBesideTyping()) this.answers.typed(text)
    const cursor = this.terminal.modes.applicationCursorKeysMode ? "\x1bO" : "\x1b["
    this.send(text.replace(/^\x1b[[O](?=[A-DFH]$)/, cursor))
  }

  /** Sends text without controls: see `pasteable`. */
  paste(text: string) {
    const lines = text.replace(/\r?\n/g, "\r")
    this.send(this.takesPastes() ? `\x1b[200~${lines}\x1b[201~` : lines)
    this.terminal.scrollToBottom()
  }

  /** Whether the program knows a paste from typing, and runs nothing of it by itself. */
  takesPastes() {
    return this.terminal.modes.bracketedPasteMode
  }

  private send(text: string) {
    this.tell.send(new TextEncoder().encode(text))
  }

  private end(end: SessionEnd | null) {
    this.stopListening()
    const { terminal } = this
    // What follows finds the main screen, no cursor, and a mouse that nobody listens to.
    const quiet = "\x1b[!p\x1b[?1000l\x1b[?1002l\x1b[?1003l\x1b[?2004l\x1b[?25l"
    terminal.write("", () => {
      const leave = terminal.buffer.active.type === "alternate" ? "\x1b[?1049l" : ""
      terminal.write(leave + quiet, () => this.tell.ended(end))
    })
  }

  private print(bytes: Uint8Array, done = () => this.acknowledge(bytes.length)) {
    if (!this.begun) this.terminal.write("\x1b[?25h")
    this.begun = true
    let rest = bytes
    for (; rest.length > piece; rest = rest.subarray(piece)) this.terminal.write(rest.subarray(0, piece))
    this.terminal.write(rest, () => {
      this.answers.printed(bytes.length)
      done()
    })
  }

  /** As large as its place. A hidden screen has none, and keeps its size. Whoever saw the end still does. */
  private fill() {
    if (!this.element.clientHeight) return
    const { terminal } = this
    const { cols, rows } = terminal
    const { viewportY, baseY } = terminal.buffer.active
    this.fit.fit()
    if (viewportY === baseY && (cols !== terminal.cols || rows !== terminal.rows)) this.showEnd()
  }

  /** The library measures a screen that was hidden only when it draws it. Until then it scrolls by the old size, away
   *  from the end, and what is printed afterwards isn't seen. */
  private showEnd() {
    const { terminal } = this
    const core = coreOf(terminal)
    const drawn = terminal.onRender(() => {
      drawn.dispose()
      core._viewport.queueSync()
      requestAnimationFrame(() => core.scrollToBottom(true))
    })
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
