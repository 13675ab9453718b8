/** In milliseconds. While typing or clicking, the user needs this long to notice that something has appeared or
 *  moved. */
export const surprise = 500
/** Nobody types for this many milliseconds without a pause. */
const longest = 10_000
const presses = ["keydown", "keypress", "keyup", "mousedown", "mouseup", "click"]

/** Ignores clicks and keys on an element that has just appeared, and a key that has been held down since. If it
 *  appeared without an action of the user, keys that follow one another without a pause are also ignored, as they are
 *  still meant for what was there before. */
export function guard(element: HTMLElement | null, cameByItself = false) {
  if (!element) return
  const shown = performance.now()
  let struck = shown
  let held = false
  const stop = (event: Event) => {
    const now = performance.now()
    const early = now - (event instanceof KeyboardEvent ? struck : shown) < surprise
    if (event.type === "keydown") {
      held = early || (held && (event as KeyboardEvent).repeat)
      if (early && cameByItself && now - shown < longest) struck = now
    }
    if (!early && !(held && event instanceof KeyboardEvent)) return
    event.preventDefault()
    event.stopPropagation()
  }
  presses.forEach((press) => element.addEventListener(press, stop, true))
  return () => presses.forEach((press) => element.removeEventListener(press, stop, true))
}
