import type { Terminal } from "@xterm/xterm"

import { coreOf } from "./xtermCore"

/** Offers all selected text to the middle button, by selecting it in the terminal's text field, once the mouse button is
 *  released. The library would do that with each move, which blocks the window for long if much is selected, and leave
 *  out what a drag selects by scrolling. Call it once the terminal is shown. */
export function offerWholeSelection(terminal: Terminal) {
  const field = terminal.textarea!
  const selection = coreOf(terminal)._selectionService!
  const draw = selection.refresh.bind(selection)
  selection.refresh = () => draw()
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
 *  selection to other text once the line has left the scroll-back. Call it once the terminal is shown.
 *
 *  What was drawn last shares the start with the selection. So it's replaced: if it changed, lines would look selected
 *  after a click that has ended a selection. */
export function endSelections(terminal: Terminal) {
  const selection = coreOf(terminal)._selectionService!._model
  const trim = selection.handleTrim.bind(selection)
  selection.handleTrim = (lines) => {
    selection.selectionEnd ??= selection.finalSelectionEnd
    selection.selectionStart &&= [...selection.selectionStart]
    return trim(lines)
  }
}

/** Ends a selection made with the mouse once a program has replaced its text: `top` would put another process below it.
 *  Call it once the terminal is shown. */
export function endReplacedSelections(terminal: Terminal) {
  let selected = ""
  const forget = () => (selected = "")
  terminal.onSelectionChange(forget)
  terminal.element!.addEventListener("mousedown", () => {
    forget()
    window.addEventListener("mouseup", () => (selected = terminal.getSelection()), { once: true })
  })
  terminal.onWriteParsed(() => {
    const start = selected && terminal.getSelectionPosition()?.start
    // Lines in the scroll-back only change by leaving it, which shortens the selection from above.
    if (!start || start.y < terminal.buffer.active.baseY) return
    if (!selected.endsWith(terminal.getSelection())) terminal.clearSelection()
  })
}
