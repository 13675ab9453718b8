import type { IFunctionIdentifier, Terminal } from "@xterm/xterm"

import { type Core, type Handled, type Link, coreOf } from "./xtermCore"

// A host may print whatever it likes, but a few bytes mustn't block the window for minutes.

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
const colourCommands = [4, 10, 11, 12, 104, 110, 111, 112]

/** In characters, and in numbers and values. All 256 colors take no more. */
const longestColours = 10_000
const mostColours = 2 * 256

/** More links than a terminal can contain, except for long listings in columns. */
const mostLinks = 50_000
/** In characters, including the link's parameters. Longer links are ignored. */
const longestLink = 2500

/** How many milliseconds these sequences may block the page at a time. */
const longestBlock = 50

/** Limits what a single sequence does, and lets the page handle other events between many of them. */
export function limitWork(terminal: Terminal) {
  let begun = 0
  const breathe = (): Handled => {
    if (!begun) {
      begun = performance.now()
      setTimeout(() => (begun = 0))
    }
    if (performance.now() - begun < longestBlock) return false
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
  for (const id of colourCommands)
    terminal.parser.registerOscHandler(
      id,
      (colours) => colours.length > longestColours || colours.split(";").length > mostColours || breathe(),
    )
  terminal.parser.registerOscHandler(8, (link) => link.length > longestLink)
  limitLinks(core)
}

/** Combines changes of colors that arrive together. After each, the library would write new styles for all 256 of them and
 *  draw every line again. */
export function combineColours(terminal: Terminal) {
  const changes = coreOf(terminal)._themeService!._onChangeColors
  const tell = changes.fire.bind(changes)
  let isWaiting = false
  changes.fire = (colours) => {
    if (isWaiting) return
    isWaiting = true
    setTimeout(() => {
      isWaiting = false
      tell(colours) // always the same object
    })
  }
}

/** Keeps only the latest links. The library would track every line with a link until it's discarded, which takes a
 *  minute for a long listing of files with links. */
function limitLinks({ _oscLinkService: service }: Core) {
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
