import type { Terminal } from "@xterm/xterm"

/** The `keyCode` of keys that an input method has handled. */
const taken = 229

/** Sends text that was composed with an input method. The library shows the composition, but reads the result only a
 *  moment later, and loses or repeats text that follows quickly. */
export function sendCompositions(terminal: Terminal, place: HTMLElement) {
  const on = <E extends Event>(type: string, listener: (event: E) => void) =>
    place.addEventListener(type, listener as EventListener, true)
  // Keeps the library's input field empty: it sends the character itself. Screen readers read typed text from the
  // field, so it's kept for them.
  on("keypress", (event) => terminal.options.screenReaderMode || event.preventDefault())
  on<KeyboardEvent>("keydown", (event) => event.keyCode === taken && event.stopPropagation())
  on("compositionstart", () => terminal.scrollToBottom())
  on<InputEvent>("input", ({ inputType, data }) => {
    if (inputType === "insertFromComposition" && data) terminal.input(data)
  })
  on("compositionend", () => (terminal.textarea!.value = ""))
}
