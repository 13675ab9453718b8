import type { Terminal } from "@xterm/xterm"

/** What the code of a key is that an input method has taken. */
const taken = 229

/** Sends what an input method has composed. The library shows it while it's being composed, but looks for the result
 *  only a moment later, and loses or doubles what comes in quick succession. */
export function sendCompositions(terminal: Terminal, place: HTMLElement) {
  const hear = <E extends Event>(type: string, listener: (event: E) => void) =>
    place.addEventListener(type, listener as EventListener, true)
  // The library sends the sign, and the field stays empty. A screen reader hears what is typed from the field.
  hear("keypress", (event) => terminal.options.screenReaderMode || event.preventDefault())
  hear<KeyboardEvent>("keydown", (event) => event.keyCode === taken && event.stopPropagation())
  hear("compositionstart", () => terminal.scrollToBottom())
  hear<InputEvent>("input", ({ inputType, data }) => {
    if (inputType === "insertFromComposition" && data) terminal.input(data)
  })
  hear("compositionend", () => (terminal.textarea!.value = ""))
}
