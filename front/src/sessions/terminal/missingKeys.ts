import type { Terminal } from "@xterm/xterm"

import { isForeign } from "../../ui/foreignKeys"

type Stroke = Pick<KeyboardEvent, "key" | "code" | "keyCode" | "ctrlKey" | "altKey" | "shiftKey" | "metaKey">

const edits: Record<string, number> = { Insert: 2, PageUp: 5, PageDown: 6 }

/** What these keys have on a US keyboard, without and with Shift. */
const signs: Record<string, string> = {
  ...{ BracketLeft: "[{", Backslash: "\\|", BracketRight: "]}", Slash: "/?" },
  ...{ Digit2: "2@", Digit6: "6^", Minus: "-_" },
}

/** Returns what a key should send, if the library ignores the key or treats it as on a US keyboard. */
export function missingKey(stroke: Stroke): string | undefined {
  const { code, keyCode, ctrlKey, altKey, shiftKey, metaKey } = stroke
  if (metaKey) return
  const key = (ctrlKey && isForeign(stroke.key) && signs[code]?.[Number(shiftKey)]) || stroke.key
  if (key in edits) return altKey && !shiftKey ? `\x1b[${edits[key]};${ctrlKey ? 7 : 3}~` : undefined
  const escape = altKey ? "\x1b" : ""
  // Punctuation next to the letters in ASCII, with the slash in place of the underscore, as X11 maps them.
  if (ctrlKey && key === "2") return escape + "\0"
  if (ctrlKey && /^[@[-`{-~/]$/.test(key))
    return escape + String.fromCharCode((key === "/" ? "_" : key).charCodeAt(0) & 0x1f)
  // The library only looks at the key's code, which is the digit's that shares its key with this sign in the US.
  if (ctrlKey && !shiftKey && keyCode >= 51 && keyCode <= 56 && /^[!-/:-~]$/.test(key)) return escape + key
  const isLetter = keyCode >= 65 && keyCode <= 90 // the library handles those, see `completeKeyCodes`
  if (altKey && !ctrlKey && !isLetter && [...key].length === 1) return escape + key
}

export function sendMissingKeys(terminal: Terminal) {
  terminal.attachCustomKeyEventHandler((event) => {
    if (event.key === "AltGraph") return false // the library would take it for a dead key, and ignore the next one
    const text = event.type === "keydown" && missingKey(event)
    if (!text) return true
    event.preventDefault()
    terminal.input(text)
    return false
  })
}
