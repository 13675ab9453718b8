/** In milliseconds. While typing or clicking, the user needs this long to notice that something has appeared or
 *  moved. */
export const surprise = 500
/** In milliseconds. Nobody pauses for this long in the middle of a word, a line or a password. */
export const typingPause = 1000
/** Nobody types for this many milliseconds without a pause. */
const longestTyping = 10_000
const presses = ["keydown", "keypress", "keyup", "mousedown", "mouseup", "click"]

/** Whether the user can have noticed what is there now. Until then, keys are meant for something else. */
export class Attention {
  private lostUntil = -Infinity

  /** Call it when something has appeared, and with `typingPause` for text that is typed where it means nothing. */
  lose(time = surprise) {
    this.lostUntil = Math.max(this.lostUntil, performance.now() + time)
  }

  get isLost() {
    return performance.now() < this.lostUntil
  }
}

/** Whether a key types text. The space bar also presses buttons. */
const isText = ({ key, ctrlKey, altKey, metaKey }: KeyboardEvent) =>
  key !== " " && ([...key].length === 1 || key === "Dead") && !ctrlKey && !altKey && !metaKey

const pressable = "button, [type=checkbox], [type=radio]"

/** Whether a key types into a text field. */
const isForField = ({ key, target }: KeyboardEvent) =>
  [...key].length === 1 && (target as Element).matches(`input:not(${pressable})`)

interface Guarded {
  /** Whether the element appeared without an action of the user. Keys that follow one another without a pause are then
   *  ignored from the beginning, as they are still meant for what was there before. */
  cameByItself?: boolean | undefined
  /** Whether the user has seen it before. */
  isKnown?: boolean
  /** Receives the keys that are ignored. */
  missed?: ((event: KeyboardEvent) => unknown) | undefined
}

/** Ignores clicks and keys on an element that has just appeared, and a key that has been held down since. Only text in
 *  a field that the user has opened counts at once. At any time, text that is typed on a button is meant for something
 *  else, and so is every key after it until the user pauses. */
export function guard(element: HTMLElement | null, { cameByItself, isKnown, missed }: Guarded = {}) {
  if (!element) return
  const shown = isKnown ? -Infinity : performance.now()
  const attention = new Attention()
  if (!isKnown) attention.lose()
  let held = false
  const stop = (event: Event) => {
    const age = performance.now() - shown
    const isKey = event instanceof KeyboardEvent
    const isStruck = isKey && event.type === "keydown"
    if (isStruck && isText(event) && (event.target as Element).matches(pressable)) attention.lose(typingPause)
    const early = isKey ? attention.isLost && (cameByItself || !isForField(event)) : age < surprise
    if (isStruck) {
      held = early || (held && event.repeat)
      if (early && cameByItself && age < longestTyping) attention.lose()
    }
    if (!early && !(held && isKey)) return
    event.preventDefault()
    event.stopPropagation()
    if (isStruck) missed?.(event)
  }
  presses.forEach((press) => element.addEventListener(press, stop, true))
  return () => presses.forEach((press) => element.removeEventListener(press, stop, true))
}
