import type { Terminal } from "@xterm/xterm"

import { coreOf } from "./xtermCore"

/** Compares inverse text with the color that it's drawn over. The library compares the default text color with itself,
 *  and draws a gray instead of the background's color. Call it once the terminal is shown. */
export function contrastInverseText(terminal: Terminal) {
  const rows = coreOf(terminal)._renderService!._renderer.value._rowFactory
  const apply = rows._applyMinimumContrast.bind(rows)
  rows._applyMinimumContrast = (span, background, text, cell, ...drawnOver) => {
    const colours = rows._themeService.colors
    const swapped = cell.isInverse() && text === colours.foreground
    return apply(span, background, swapped ? colours.background : text, cell, ...drawnOver)
  }
}

/** The time between two redraws of a terminal that the user isn't looking at, in milliseconds. */
const interval = 250

/** Redraws a terminal only a few times a second while a condition holds. All such terminals are redrawn together, so
 *  that the window is painted once for them. Call it once the terminal is shown. */
export function drawRarely(terminal: Terminal, isRare: () => boolean) {
  const frames = coreOf(terminal)._renderService!._renderDebouncer
  const refresh = frames.refresh.bind(frames)
  let waiting: { first: number; last: number } | null = null
  frames.refresh = (first, last, rows) => {
    if (!isRare()) return refresh(first, last, rows)
    if (!waiting)
      setTimeout(
        () => {
          const { first, last } = waiting!
          waiting = null
          refresh(first, last, terminal.rows)
        },
        interval - (performance.now() % interval),
      )
    waiting = { first: Math.min(first, waiting?.first ?? first), last: Math.max(last, waiting?.last ?? last) }
  }
}

/** Moves the input field only while it has the focus, as each move causes a layout and repaint of the window. Call it
 *  once the terminal is shown. */
export function leaveFieldAlone(terminal: Terminal) {
  const core = coreOf(terminal)
  const field = terminal.textarea!
  const move = core._syncTextArea.bind(core)
  core._syncTextArea = () => document.activeElement === field && move()
  field.addEventListener("focus", move)
}
