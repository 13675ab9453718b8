import { thisWindow } from "../../backend"

// When the page's process is restarted, some typed keys are lost. Until the user notices, the rest of a command would
// run as a different one. So typed text is ignored until the user pauses or presses Enter.

/** In milliseconds. Anyone typing a command without looking at the screen pauses for less than this. */
const blindTypingPause = 500

/** On the clock of `performance.now()`. Infinite until a terminal is visible again. */
let ignoredUntil = thisWindow.revived ? Infinity : 0

export const terminalSeen = () =>
  (ignoredUntil = Math.min(ignoredUntil, performance.now() + blindTypingPause))
if (thisWindow.revived) setTimeout(terminalSeen, 5000) // the page may show no terminal

/** Returns whether to ignore typed text. */
export function isIgnored(text: string): boolean {
  const now = performance.now()
  if (now > ignoredUntil) return false
  if (text === "\r") ignoredUntil = 0
  else if (ignoredUntil < Infinity) ignoredUntil = now + blindTypingPause
  return true
}
