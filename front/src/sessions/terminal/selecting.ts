import type { Terminal } from "@xterm/xterm"

import { coreOf } from "./xtermCore"

/** Offers all selected text to the middle button. While a drag scrolls the screen, the library selects more and more,
 *  but doesn't update its text field, from which the desktop takes the selection. Call it once the terminal is
 *  shown. */
export function offerWholeSelection(terminal: Terminal) {
  const field = terminal.textarea!
  const offer = () => {
    const text = terminal.getSelection()
    if (!text || field.value === text) return
    field.value = text
    field.select()
  }
  terminal.element!.addEventListener("mousedown", ({ button }) => {
    if (button === 0) window.addEventListener("mouseup", offer, { once: true })
  })
}

/** Lets a selected word or search result vanish together with its line. Without an end, the library would move the
 *  selection to other text once the line has left the scroll-back. Call it once the terminal is shown. */
export function endSelections(terminal: Terminal) {
  const selection = coreOf(terminal)._selectionService!._model
  const trim = selection.handleTrim.bind(selection)
  selection.handleTrim = (lines) => {
    selection.selectionEnd ??= selection.finalSelectionEnd
    return trim(lines)
  }
}
