import type { Terminal } from "@xterm/xterm"

import { coreOf } from "./output"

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
