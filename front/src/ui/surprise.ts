/** In milliseconds. Who is typing or clicking needs so long to see that something has appeared or moved. */
export const surprise = 500
const presses = ["keydown", "keypress", "keyup", "mousedown", "mouseup", "click"]

/** Lets no key and no press through to what has just appeared, nor a key that is held down since then. */
export function guard(element: HTMLElement | null) {
  if (!element) return
  const shown = performance.now()
  let held = false
  const stop = (event: Event) => {
    const early = performance.now() - shown < surprise
    if (event.type === "keydown") held = early || (held && (event as KeyboardEvent).repeat)
    if (!early && !(held && event instanceof KeyboardEvent)) return
    event.preventDefault()
    event.stopPropagation()
  }
  presses.forEach((press) => element.addEventListener(press, stop, true))
  return () => presses.forEach((press) => element.removeEventListener(press, stop, true))
}
