import type { IMarker, Terminal } from "@xterm/xterm"

import { allIn, columnsOf, lower, markAll } from "./marks"

/** The text of a terminal in lowercase. */
interface Transcript {
  text: string
  /** The position in the text where each row begins. */
  starts: number[]
}

/** Rows per step. Reading this many takes a few milliseconds. */
const portion = 500

/** How many milliseconds the output must pause before matches are counted again. */
const recountDelay = 300

/** How to choose a match: the last one before the selection, the first one after it, or the one at the selection, for
 *  searching while the user types. */
const ways = {
  back: (matches: number[], at: number) => matches.findLastIndex((match) => match < at),
  on: (matches: number[], at: number) => matches.findIndex((match) => match > at),
  here: (matches: number[], at: number) => matches.findLastIndex((match) => match <= at),
}

/** The number of the selected match, from 1, and of all matches; 0 for none. */
export interface Found {
  at: number
  of: number
}

/** Finds text in everything that a terminal keeps. Reading that takes long, so the page can handle events in
 *  between. */
export class Search {
  private transcript: Promise<Transcript> | undefined
  private reading = false
  private outdated = true
  /** Marks the last row of the transcript. Rows are counted from there, as the host may print more and old rows are
   *  discarded. */
  private last: IMarker | undefined
  private turn = 0

  constructor(private readonly terminal: Terminal) {
    const changed = () => (this.outdated = true)
    terminal.onWriteParsed(changed)
    terminal.onResize(changed)
  }

  /** Selects a match and scrolls to it. Returns undefined if another call came in the meantime, or if new output has
   *  replaced everything that was read. */
  async select(sought: string, way: keyof typeof ways): Promise<Found | undefined> {
    const turn = ++this.turn
    const { transcript, matches, selected } = await this.find(sought)
    if (this.isOver(turn)) return undefined
    const next = ways[way](matches, selected)
    const match = next < 0 && way !== "on" ? matches.length - 1 : Math.max(next, 0)
    if (matches.length) this.show(transcript, matches[match]!, sought.length)
    else this.terminal.clearSelection()
    return { at: match + 1, of: matches.length }
  }

  /** Marks visible matches and counts all of them, again after new output, until the returned function is called. */
  follow(sought: string, tell: (found: Found) => void): () => void {
    if (!sought) return () => {}
    const count = async () => {
      const { turn } = this
      const { matches, selected } = await this.find(sought)
      if (!this.isOver(turn)) tell({ at: matches.indexOf(selected) + 1, of: matches.length })
    }
    count()
    let later = 0
    const printed = this.terminal.onWriteParsed(() => {
      clearTimeout(later)
      later = window.setTimeout(count, recountDelay)
    })
    const unmark = markAll(this.terminal, sought)
    return () => {
      clearTimeout(later)
      printed.dispose()
      unmark()
    }
  }

  /** Frees the transcript until the next search, as it's as large as everything that the terminal keeps. */
  forget() {
    if (this.reading) return
    this.outdated = true
    this.transcript = undefined
  }

  private isOver(turn: number) {
    return turn !== this.turn || this.last!.line < 0
  }

  private async find(sought: string) {
    if (this.outdated && !this.reading) this.transcript = this.read()
    const transcript = await this.transcript!
    const { text, starts } = transcript
    const kept = starts[Math.max(0, -this.top(starts))] ?? text.length
    return { transcript, matches: allIn(text, lower(sought), kept), selected: this.selected(transcript) }
  }

  private async read(): Promise<Transcript> {
    this.outdated = false
    this.reading = true
    const { active } = this.terminal.buffer
    this.last?.dispose()
    const last = this.terminal.registerMarker(active.length - 1 - active.baseY - active.cursorY)
    this.last = last
    const rows: string[] = []
    for (let row = last.line; row >= 0; row = last.line - rows.length) {
      const goesOn = rows.length > 0 && active.getLine(row + 1)?.isWrapped
      const text = active.getLine(row)?.translateToString(!goesOn) ?? ""
      rows.push(lower(text) + (goesOn ? "" : "\n"))
      if (rows.length % portion === 0) await new Promise((resolve) => setTimeout(resolve))
    }
    this.reading = false
    let length = 0
    const starts = rows.reverse().map((row) => (length += row.length) - row.length)
    return { text: rows.join(""), starts }
  }

  /** Returns the terminal's row in which the transcript begins. */
  private top(starts: number[]) {
    return this.last!.line - starts.length + 1
  }

  /** Returns the position where the selection begins, or the end of the text if there is none. */
  private selected({ text, starts }: Transcript): number {
    const start = this.terminal.getSelectionPosition()?.start
    const row = start && starts[start.y - this.top(starts)]
    if (row === undefined) return text.length
    return row + this.terminal.buffer.active.getLine(start!.y)!.translateToString(false, 0, start!.x).length
  }

  private show(transcript: Transcript, match: number, length: number) {
    const { terminal } = this
    const begin = this.cell(transcript, match)
    const end = this.cell(transcript, match + length)
    const cells = (end.row - begin.row) * terminal.cols + end.column - begin.column
    terminal.select(begin.column, begin.row, cells)
    const { viewportY } = terminal.buffer.active
    if (begin.row < viewportY || begin.row >= viewportY + terminal.rows)
      terminal.scrollToLine(Math.max(0, begin.row - (terminal.rows >> 1)))
  }

  private cell({ starts }: Transcript, at: number) {
    const index = starts.findLastIndex((start) => start <= at)
    const row = this.top(starts) + index
    const line = this.terminal.buffer.active.getLine(row)
    return { row, column: (line && columnsOf(line)[at - starts[index]!]) ?? 0 }
  }
}
