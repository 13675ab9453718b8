import type { Terminal } from "@xterm/xterm"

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
