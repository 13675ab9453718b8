import type { Terminal } from "@xterm/xterm"

import { coreOf } from "./xtermCore"

/** Returns a cell that the library takes for a letter if it's a part of a box. Otherwise it would give such lines no
 *  minimum contrast, and with them the text that follows in the same colors. */
function asText<Cell extends { getCode(): number }>(cell: Cell): Cell {
  const code = cell.getCode()
  return code >= 0x2500 && code <= 0x257f ? Object.assign(Object.create(cell), { getCode: () => 0 }) : cell
}

/** A dim letter, for which the library asks for half the contrast, and a place for the color that it then sets. */
const dim = { isDim: () => 1, isInverse: () => 0, getCode: () => 0 }
const nowhere = { getAttribute: () => "", setAttribute() {} } as unknown as HTMLElement

/** Gives all text a minimum contrast. Call it once the terminal is shown.
 *
 *  Where a program has chosen the background, it has also chosen the colors on it: mc tells marked files from others by
 *  them. They stay unless they can hardly be read.
 *
 *  Inverse text is compared with the color that it's drawn over. The library compares the default text color with
 *  itself, and draws a gray instead of the background's color. */
export function contrastText(terminal: Terminal) {
  const rows = coreOf(terminal)._renderService!._renderer.value._rowFactory
  const apply = rows._applyMinimumContrast.bind(rows)
  rows._applyMinimumContrast = (span, background, text, cell, ...drawnOver) => {
    const colours = rows._themeService.colors
    const drawn = cell.isInverse() && text === colours.foreground ? colours.background : text
    const isChosen = background !== colours.background && !drawnOver[0] // else it's selected, or dim
    if (isChosen && !apply(nowhere, background, drawn, dim)) return false
    return apply(span, background, drawn, asText(cell), ...drawnOver)
  }
}

/** In milliseconds. */
const aMoment = 300

/** Redraws a terminal only every `pause()` milliseconds, or with each frame if that is 0. Terminals with the same pause
 *  are redrawn together, so that the window is painted once for them. Call it once the terminal is shown. */
export function drawRarely(terminal: Terminal, pause: () => number) {
  const frames = coreOf(terminal)._renderService!._renderDebouncer
  const { window } = frames._coreBrowserService
  let cancel = () => {}
  let hurriesUntil = 0
  const requestAnimationFrame = (draw: FrameRequestCallback) => {
    const milliseconds = performance.now() < hurriesUntil ? 0 : pause()
    if (milliseconds) {
      const timer = setTimeout(draw, milliseconds - (performance.now() % milliseconds))
      cancel = () => clearTimeout(timer)
    } else {
      const frame = window.requestAnimationFrame(draw)
      cancel = () => window.cancelAnimationFrame(frame)
    }
    return 1
  }
  frames._coreBrowserService = { window: { requestAnimationFrame, cancelAnimationFrame: () => cancel() } }
  // The library empties the screen when a program switches to the other one, and the program takes a moment to fill it.
  terminal.buffer.onBufferChange(() => {
    hurriesUntil = performance.now() + aMoment
    window.requestAnimationFrame(() => drawNow(terminal))
  })
}

/** Redraws what has changed immediately instead of with the next frame. */
export function drawNow(terminal: Terminal) {
  const frames = coreOf(terminal)._renderService?._renderDebouncer
  frames?.dispose() // cancels the next frame, as there is nothing left to draw
  frames?._innerRefresh()
}

/** Keeps the library from drawing all lines a second time whenever the screen scrolls. That is only required for a
 *  selection, and for a user who has scrolled up: each new line may move what they see. */
export function drawScrolling(terminal: Terminal) {
  const selection = coreOf(terminal)._selectionService!
  const drawAgain = selection.refresh.bind(selection)
  let wasRequired = false
  terminal.onResize(() => (wasRequired = true)) // the library draws the last selection again, even if it has ended
  selection.refresh = (byMouse) => {
    const { viewportY, baseY } = terminal.buffer.active
    const isUp = viewportY !== baseY
    const isRequired = isUp || terminal.hasSelection()
    if (isRequired || wasRequired) drawAgain(byMouse)
    if (isUp) terminal.refresh(0, terminal.rows - 1) // moves the marks of a search, too
    wasRequired = isRequired
  }
}

/** Leaves lines alone that look as before, so that the window isn't painted for them. The library replaces every line
 *  between the first and the last one that have changed. Call it once the terminal is shown. */
export function keepEqualLines(terminal: Terminal) {
  const { _rowContainer: container, _rowElements: lines } = coreOf(terminal)._renderService!._renderer.value
  const watch = (line: HTMLElement) => {
    const replace = line.replaceChildren.bind(line)
    line.replaceChildren = (...parts) => {
      const old = line.children
      const isEqual = (parts as Node[]).every((part, index) => old[index]?.isEqualNode(part))
      if (!isEqual || parts.length !== old.length) replace(...parts)
    }
  }
  lines.forEach(watch)
  const add = container.appendChild.bind(container)
  container.appendChild = (line) => {
    if (line instanceof HTMLElement) watch(line)
    return add(line)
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
