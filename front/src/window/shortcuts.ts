export type Command =
  "next" | "previous" | "close" | "hosts" | "keys" | "settings" | "lock" | `terminal ${number}`

/** Keys that mean the same everywhere, also in a terminal; none that a shell needs. */
const commands: Record<string, Command> = {
  "Ctrl+Tab": "next",
  "Ctrl+Shift+Tab": "previous",
  "Ctrl+PageDown": "next",
  "Ctrl+PageUp": "previous",
  "Ctrl+Shift+KeyW": "close",
  "Ctrl+Shift+KeyH": "hosts",
  "Ctrl+Shift+KeyK": "keys",
  "Ctrl+Comma": "settings",
  "Ctrl+Shift+KeyL": "lock",
}
for (let digit = 1; digit <= 9; ++digit) commands[`Alt+Digit${digit}`] = `terminal ${digit}`

export function commandOf(event: KeyboardEvent): Command | undefined {
  const held = [event.ctrlKey && "Ctrl", event.altKey && "Alt", event.shiftKey && "Shift"].filter(Boolean)
  return commands[[...held, event.code].join("+")]
}
