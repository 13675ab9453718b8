import { FitAddon } from "@xterm/addon-fit"
import { type IMarker, type ITheme, Terminal } from "@xterm/xterm"
import "@xterm/xterm/css/xterm.css"

import { type SessionEnd, call, on } from "../../backend"
import type { Palette } from "../../ui/palettes"
import { useScreenReader } from "../../ui/screenReader"
import { currentPalette, onThemeChange } from "../../ui/theme"
import { countCells, keepColumns } from "./cellWidths"
import { contrastText, drawNow, drawRarely, drawScrolling, keepEqualLines, leaveFieldAlone } from "./drawing"
import { Echo } from "./echo"
import { sendMissingKeys } from "./missingKeys"
import { sendCompositions } from "./composing"
import { openLinks } from "./links"
import { combineColours, limitWork } from "./limits"
import { followFolder } from "./shellFolder"
import { Replies } from "./replies"
import { Search } from "./search"
import { endReplacedSelections, endSelections, offerWholeSelection } from "./selecting"
import { addSequences, belowText } from "./sequences"
import { useTextSize } from "./textSize"
import { TypedLine } from "./typedLine"
import { coreOf } from "./xtermCore"

const fontFamily = '"JetBrains Mono", "Terminal Boxes", "DejaVu Sans Mono", monospace'
/** One font for all styles and weights: see boxFont.ts. */
const boxFonts = ["normal", "italic"].map((style) => {
  const font = new FontFace("Terminal Boxes", "url(/box-font.ttf)", { style, weight: "100 900" })
  document.fonts.add(font)
  return font.load()
})
const load = (weight: string) => document.fonts.load(`${weight} 13px ${fontFamily}`)
/** The library measures its cells when a terminal opens, so the fonts must be loaded by then. */
const fontReady = Promise.all([...boxFonts, load(""), load("bold")])

/** The size of the parts in which output is drawn, in bytes. Between them the page can handle key presses, even while
 *  it draws a long history. Short lines take the longest. */
const piece = 32 * 1024

/** While a program prints without end, the screen is redrawn only every so many milliseconds. Each time takes longer
 *  than to process the output in between, and would delay the prompt after Ctrl+C. */
const flood = 100
/** The same for a terminal that receives typed text while the user looks at another one. */
const beside = 250

/** With fewer columns than this, a notice needs more lines. */
const narrow = 72

/** Returns how many lines an event of the wheel scrolls in a program: three for each notch, as in the scrollback. The
 *  steps of a touchpad are smaller. */
function linesOf(event: Event) {
  const notches = Math.abs((event as unknown as { wheelDeltaY: number }).wheelDeltaY) / 120
  return Number.isInteger(notches) ? 3 * notches : 1
}

interface Listener {
  /** Called with text that the user typed here. The screens that it's meant for send it to their hosts: see `type`. */
  typed: (text: string) => void
  resized: () => void
  ended: (end: SessionEnd | null) => void
  /** Called when the shell reports its current folder. */
  movedTo: (folder: string) => void
  /** A program calls the user. */
  rang: () => void
}

/** By the ids of this window's panes. */
export const screens = new Map<string, Screen>()

/** The screen of a terminal: shows the host's output, and reports what the user types. It continues while its tab is
 *  hidden. */
export class Screen {
  private readonly terminal = new Terminal({
    allowProposedApi: true,
    fontFamily,
    fontSize: useTextSize.getState().value,
    scrollback: 10_000, // the back end drops output beyond this: see `Backlog`
    wordSeparator: " ()[]{}<>'\",`‘’“”|│", // leaves out quotes, and the frames that programs draw
    cursorInactiveStyle: "outline",
    screenReaderMode: useScreenReader.getState().value,
    minimumContrastRatio: 4.5, // some bright colors are too pale on a light background
    theme: colours(currentPalette()),
  })
  readonly search = new Search(this.terminal)
  readonly line = new TypedLine(this.terminal)
  /** Returns the address of the link under the pointer, or "". */
  readonly link: () => string
  private readonly echo = new Echo(this.terminal)
  private readonly replies = new Replies((text) => this.send(text))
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
  private measured = () => {}
  private readonly hasSize = new Promise<void>((resolve) => (this.measured = resolve))
  private sessionId = ""
  private stopListening = () => {}
  private unacknowledged = 0
  /** Until then, more output is expected than anyone can read. */
  private floodedUntil = 0
  private redrawing = false
  /** Where to scroll to once a resize is drawn: a line, or the end if there is no mark. */
  private place: { mark: IMarker | undefined } | null = null
  private resizes = 0
  /** Whether the session has printed anything. The cursor is shown from then on, unless the host hides it. */
  private begun = false
  private typedTo = false

  constructor(private readonly tell: Listener) {
    this.element.className = "terminal-screen"
    const { terminal } = this
    terminal.loadAddon(this.fit)
    terminal.write("\x1b[?25l") // hides the cursor until there is something to type into
    limitWork(terminal)
    addSequences(terminal, (on) => this.element.classList.toggle("reversed", on))
    countCells(terminal)
    sendCompositions(terminal, this.element)
    sendMissingKeys(terminal)
    this.link = openLinks(terminal)
    followFolder(terminal, tell.movedTo)

    // The library reports user input just before it passes on the text.
    let typed = false
    const { coreService } = coreOf(terminal)
    coreService.onUserInput(() => (typed = true))
    coreService.isCursorInitialized = true // shows the cursor even before the user has typed here
    terminal.onData((text) => {
      // Mouse reports, and the arrow keys that stand for the wheel, only concern this screen.
      const isReport = text.startsWith("\x1b[<")
      if (typed && isReport) this.send(text)
      else if (typed && window.event?.type === "wheel") this.send(text.repeat(linesOf(window.event)))
      else if (typed) tell.typed(text)
      else if (!this.redrawing) this.replies.add(text) // when replaying history, its queries have been answered before
      typed = false
    })
    terminal.onBinary((text) => this.sendBytes(Uint8Array.from(text, (letter) => letter.charCodeAt(0))))
    terminal.onResize(tell.resized)
    terminal.onBell(() => this.redrawing || tell.rang())
  }

  /** Shows the screen inside an element of the page. */
  async show(place: HTMLElement) {
    place.append(this.element)
    // An element that is moved within the page while focused gets no `blur` event.
    if (this.terminal.element?.matches(".focus"))
      this.terminal.textarea!.dispatchEvent(new FocusEvent("blur"))
    await fontReady
    if (!this.element.isConnected) return
    if (!this.terminal.element) {
      this.terminal.open(this.element)
      combineColours(this.terminal)
      contrastText(this.terminal)
      keepColumns(this.terminal)
      drawRarely(this.terminal, () => this.pauseBetweenFrames())
      drawScrolling(this.terminal)
      keepEqualLines(this.terminal)
      leaveFieldAlone(this.terminal)
      offerWholeSelection(this.terminal)
      endSelections(this.terminal)
      endReplacedSelections(this.terminal)
      this.terminal.textarea!.tabIndex = -1 // keeps Tab in other panes from focusing this terminal
      this.resized.observe(this.element)
    }
    this.fill()
    this.measured()
  }

  focus() {
    this.terminal.focus()
  }

  /** Null until the screen is shown. */
  get size() {
    const { element, cols, rows } = this.terminal
    return element ? { cols, rows } : null
  }

  /** Returns whether a click is for the program, because that takes the mouse. Clicks with Shift are always ours. */
  givesAway({ shiftKey }: Pick<MouseEvent, "shiftKey">) {
    return !shiftKey && this.terminal.modes.mouseTrackingMode !== "none"
  }

  /** Prints the output of a new session below the existing lines. */
  listen(sessionId: string) {
    this.stopListening()
    if (sessionId !== this.sessionId) this.line.reset()
    this.sessionId = sessionId
    this.begun = false
    const stops = [
      on(`ssh-data-${sessionId}`, (bytes) => (bytes.length ? this.print(bytes) : this.redraw(sessionId))),
      on(`ssh-disconnected-${sessionId}`, (end) => this.end(end)),
    ]
    this.stopListening = () => stops.forEach((stop) => stop())
  }

  /** Draws a session's history, then follows its output. */
  async redraw(sessionId: string) {
    this.stopListening()
    this.sessionId = sessionId
    await this.hasSize // programs have drawn for it
    if (this.sessionId !== sessionId) return // reconnected meanwhile
    this.redrawing = true
    const drawn = new Promise<void>((resolve) => {
      this.stopListening = on(`ssh-history-${sessionId}`, (bytes) => {
        this.listen(sessionId) // not earlier: previous output is part of the history
        this.terminal.reset()
        this.print(bytes, resolve)
      })
    })
    try {
      const { ended } = await call("ssh_get_session_history", { sessionId, asEvent: true })
      await drawn
      if (ended) this.end(ended)
      else call("ssh_ack_output", { sessionId, bytes: 0 })
    } finally {
      this.redrawing = false
    }
  }

  /** Returns an element for a notice. It takes up empty lines of its own, which scroll with the output. Calls `gone` once
   *  these no longer exist. */
  lines(gone: () => void): HTMLElement {
    const { cols, rows } = this.terminal
    const height = Math.min(cols < narrow ? 6 : 3, rows - 1) // its first line must stay on the screen
    const place = document.createElement("div")
    place.className = "notice-place"
    const { terminal } = this
    terminal.write("", () => {
      terminal.write((terminal.buffer.active.cursorX ? "\r\n" : "") + belowText, () => {
        const marker = terminal.registerMarker(0)
        const decoration = terminal.registerDecoration({ marker, height, width: 1, layer: "top" })
        decoration?.onRender((element) => place.parentNode === element || element.append(place))
        decoration?.onDispose(gone)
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

  /** Returns whether the program uses the alternate screen, which has no scrollback. */
  isFullScreen() {
    return this.terminal.buffer.active.type === "alternate"
  }

  /** Removes all lines except the one with the cursor. */
  clear() {
    this.terminal.clear()
  }

  selection() {
    return this.terminal.getSelection()
  }

  /** Shows whether the terminal also receives what is typed in other panes. */
  showTypedTo(typedTo: boolean) {
    if (typedTo === this.typedTo) return // the library would write all its styles anew
    this.typedTo = typedTo
    this.terminal.options.cursorInactiveStyle = typedTo ? "block" : "outline"
    this.colour(currentPalette())
  }

  /** Returns whether the terminal receives input while the user looks at another pane. */
  private isBesideTyping() {
    return this.typedTo && !this.terminal.element?.matches(".focus")
  }

  /** Returns for how many milliseconds changes may wait to be drawn. The user's own scrolling and selections, including
   *  search results, never wait. */
  private pauseBetweenFrames() {
    const { viewportY, baseY } = this.terminal.buffer.active
    if (viewportY !== baseY || this.terminal.hasSelection()) return 0
    return this.isBesideTyping() ? beside : this.isFlooded() ? flood : 0
  }

  private isFlooded() {
    return performance.now() < this.floodedUntil
  }

  private colour(palette: Palette) {
    const theme = colours(palette)
    this.terminal.options.theme = this.typedTo ? { ...theme, cursor: theme.yellow! } : theme
  }

  /** Sends text that was typed here or in another pane. */
  type(text: string) {
    if (!this.isBesideTyping()) this.echo.typed(text)
    this.line.type(text)
    const cursor = this.terminal.modes.applicationCursorKeysMode ? "\x1bO" : "\x1b["
    this.send(text.replace(/^\x1b[[O](?=[A-DFH]$)/, cursor))
  }

  /** Sends text without control characters: see `pasteable`. */
  paste(text: string) {
    const lines = text.replace(/\r?\n/g, "\r")
    const sent = this.takesPastes() ? `\x1b[200~${lines}\x1b[201~` : lines
    this.line.type(sent)
    this.send(sent)
    this.terminal.scrollToBottom()
  }

  /** Returns whether the program distinguishes pasted from typed text, so that it doesn't run pasted lines
   *  immediately. */
  takesPastes() {
    return this.terminal.modes.bracketedPasteMode
  }

  private send(text: string) {
    return this.sendBytes(new TextEncoder().encode(text))
  }

  private sendBytes(bytes: Uint8Array) {
    // Fails if the session has just ended.
    return call("ssh_send_data", { sessionId: this.sessionId, data: [...bytes] }).catch(() => {})
  }

  private end(end: SessionEnd | null) {
    this.stopListening()
    const { terminal } = this
    // Returns to the main screen's defaults, without mouse reports, bracketed paste or a cursor.
    const quiet = "\x1b[!p\x1b[?1000l\x1b[?1002l\x1b[?1003l\x1b[?2004l\x1b[?5;25l"
    terminal.write("", () => {
      const leave = terminal.buffer.active.type === "alternate" ? "\x1b[?1049l" : ""
      terminal.write(leave + quiet, () => this.tell.ended(end))
    })
  }

  private print(bytes: Uint8Array, done = () => this.acknowledge(bytes.length)) {
    if (!this.begun) this.terminal.write("\x1b[?25h")
    this.begun = true
    const goesOn = bytes.length > 2 * piece
    if (goesOn) this.floodedUntil = performance.now() + flood
    let rest = bytes
    for (; rest.length > piece; rest = rest.subarray(piece)) this.terminal.write(rest.subarray(0, piece))
    this.terminal.write(rest, () => {
      if (!goesOn && this.isFlooded()) {
        this.floodedUntil = 0
        drawNow(this.terminal)
      }
      this.echo.printed(bytes.length)
      done()
    })
  }

  /** Fits the terminal to its element. A hidden one keeps its size. The line at the top stays there, or if the terminal
   *  is at its end, the last one. */
  private fill() {
    if (!this.element.clientHeight) return
    const { terminal } = this
    const { cols, rows } = terminal
    const place = this.place ?? { mark: this.markTop() }
    this.fit.fit()
    if (cols !== terminal.cols || rows !== terminal.rows) {
      terminal.clearSelection() // the library has forgotten it, but still draws it
      this.scrollBack(place)
    } else if (!this.place) place.mark?.dispose()
  }

  /** Marks the line at the top, unless the terminal is at its end. */
  private markTop() {
    const { active } = this.terminal.buffer
    const { viewportY, baseY, cursorY } = active
    let top = viewportY
    while (active.getLine(top)?.isWrapped) --top // its other rows may vanish when it's wrapped anew
    return viewportY < baseY ? this.terminal.registerMarker(top - baseY - cursorY) : undefined
  }

  /** Scrolls to a line after a resize, or to the end. The library measures a screen that was hidden only when it's drawn.
   *  Until then it scrolls by the old size, and new output would be out of sight. */
  private scrollBack(place: { mark: IMarker | undefined }) {
    this.place = place
    const resize = ++this.resizes
    const { terminal } = this
    const core = coreOf(terminal)
    const drawn = terminal.onRender(() => {
      drawn.dispose()
      core._viewport.queueSync()
      requestAnimationFrame(() => {
        const { active } = terminal.buffer
        const line = place.mark?.line ?? active.baseY
        // If its own position stays the same, the library doesn't notice that the buffer's has changed.
        if (active.viewportY !== line) core._viewport.scrollToLine(line ? 0 : 1, true)
        core._viewport.scrollToLine(line, true)
        if (resize !== this.resizes) return // the next one needs the place, too
        place.mark?.dispose()
        this.place = null
      })
    })
  }

  /** Tells the host that it may send more, once its output has been drawn. Output that is drawn in the same turn is
   *  acknowledged together. Waiting longer would make the output arrive in larger parts, which delays typing. */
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

const ansiNames = ["black", "red", "green", "yellow", "blue", "magenta", "cyan", "white"]
const brightNames = ansiNames.map((name) => `bright${name[0]!.toUpperCase()}${name.slice(1)}`)

function colours({ background, text, accent, ansi }: Palette): ITheme {
  return {
    background,
    foreground: text,
    cursor: text,
    cursorAccent: background,
    selectionBackground: `${accent}55`,
    ...Object.fromEntries([...ansiNames, ...brightNames].map((name, index) => [name, ansi[index]])),
  }
}
