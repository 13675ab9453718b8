import { UnicodeGraphemesAddon } from "@xterm/addon-unicode-graphemes"
import type { IFunctionIdentifier, IUnicodeVersionProvider, Terminal } from "@xterm/xterm"

// A host may print whatever it likes, but a few bytes mustn't block the window for minutes.

/** Parts of the terminal library that aren't public. A test fails if they change. */
interface Core {
  registerCsiHandler(id: IFunctionIdentifier, handler: (params: { params: Int32Array }) => Handled): void
  coreService: {
    onUserInput(listener: () => void): void
    isCursorInitialized: boolean
    isCursorHidden: boolean
  }
  /** Draws with the next frame. Undefined until the terminal is shown. */
  _renderService?: {
    _renderDebouncer: {
      refresh(first: number, last: number, rows: number): void
      dispose(): void
      _innerRefresh(): void
    }
    _renderer: { value: { _rowFactory: RowFactory } }
  }
  _viewport: { queueSync(): void }
  /** Moves the input field to the cursor, where input methods show their suggestions. */
  _syncTextArea(): void
  scrollToBottom(atOnce: true): void
  _inputHandler: { print(codes: Uint32Array, start: number, end: number): void }
  _oscLinkService: {
    registerLink(link: Link): number
    addLineToLink(link: number, line: number): void
    getLinkData(link: number): Link | undefined
  }
}
interface Link {
  uri: string
}
type Colour = object
interface RowFactory {
  _themeService: { colors: { foreground: Colour; background: Colour } }
  /** Returns whether it has set a color with more contrast. */
  _applyMinimumContrast(
    span: HTMLElement,
    background: Colour,
    text: Colour,
    cell: { isInverse(): number },
    ...drawnOver: (Colour | undefined)[]
  ): boolean
}
/** `false` lets the library handle the sequence. With a promise, it waits first. */
type Handled = false | Promise<false>
export const coreOf = (terminal: Terminal) => (terminal as unknown as { _core: Core })._core

/** Sequences that the library repeats as often as their parameter says, each with the number of repetitions after which
 *  more make no difference. */
const repeated: Record<string, (terminal: Terminal) => number> = {
  S: ({ rows }) => rows, // scroll up
  T: ({ rows }) => rows, // scroll down
  L: ({ rows }) => rows, // insert lines
  M: ({ rows }) => rows, // delete lines
  I: ({ cols }) => cols, // tab forward
  Z: ({ cols }) => cols, // tab backward
  b: ({ rows, cols }) => rows * cols, // repeat the last character
}

/** Other sequences that change the whole screen, or more. */
const heavy: IFunctionIdentifier[] = [
  { final: "J" },
  { prefix: "?", final: "h" },
  { prefix: "?", final: "l" },
  { intermediates: " ", final: "@" },
  { intermediates: " ", final: "A" },
  { intermediates: "'", final: "}" },
  { intermediates: "'", final: "~" },
]
const heavyEscapes: IFunctionIdentifier[] = [{ final: "c" }, { intermediates: "#", final: "8" }]
const colourCommands = [4, 10, 11, 12, 104, 110, 111, 112] // each updates all colors of the screen

/** More links than a terminal can contain, except for long listings in columns. */
const mostLinks = 50_000
/** In characters, including the link's parameters. Longer links are ignored. */
const longestLink = 2500

/** How many milliseconds these sequences may block the page at a time. */
const patience = 50

/** Limits what a single sequence does, and lets the page handle other events between many of them. */
export function boundWork(terminal: Terminal) {
  let begun = 0
  const breathe = (): Handled => {
    if (!begun) {
      begun = performance.now()
      setTimeout(() => (begun = 0))
    }
    if (performance.now() - begun < patience) return false
    return new Promise((resolve) => setTimeout(() => resolve(false)))
  }
  const core = coreOf(terminal)
  for (const [final, most] of Object.entries(repeated))
    core.registerCsiHandler({ final }, ({ params }) => {
      params[0] = Math.min(params[0]!, most(terminal))
      return breathe()
    })
  for (const id of heavy) core.registerCsiHandler(id, breathe)
  for (const id of heavyEscapes) terminal.parser.registerEscHandler(id, breathe)
  for (const id of colourCommands) terminal.parser.registerOscHandler(id, breathe)
  terminal.parser.registerOscHandler(8, (link) => link.length > longestLink)
  boundLinks(core)
}

/** Keeps only the latest links. The library would track every line with a link until it's discarded, which takes a
 *  minute for a long listing of files with links. */
function boundLinks({ _oscLinkService: service }: Core) {
  const links = new Map<number, Link>()
  let last = 0
  service.registerLink = (link) => {
    links.set(++last, link)
    links.delete(last - mostLinks)
    return last
  }
  service.addLineToLink = () => {}
  service.getLinkData = (link) => links.get(link)
}

const mostMarks = 16
const joining = /^[\p{Mn}\p{Me}\p{Cf}\u1160-\u11ff]$/u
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
    known[code] = 1 + (joins ? 0 : widthOf(table.charProperties(code, 0)))
  }
  return (known[code]! - 1) as 0 | 1 | 2
}

/** Drops excess combining marks. Given cells of their own, they would form one endless character, and the web view
 *  takes minutes to draw a screen full of that. */
function boundMarks(terminal: Terminal) {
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
  boundMarks(terminal)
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
