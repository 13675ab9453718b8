/** In milliseconds. Who is typing or clicking needs so long to see that something has appeared or moved. */
export const surprise = 500
/** Nobody types for so long without a pause. */
const longest = 10_000
const presses = ["keydown", "keypress", "keyup", "mousedown", "mouseup", "click"]

/** Lets no key and no press through to what has just appeared, nor a key that is held down since then. If it has come
 *  by itself, keys that follow each other without a pause are still meant for what was there before. */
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
