interface Following {
  move: (event: MouseEvent) => unknown
  /** Called when the button is released. */
  release?: () => unknown
  /** Called if the user presses Escape instead. */
  giveUp?: () => unknown
}

let followed = 0
/** Whether Escape is for the mouse, which the user still holds down. */
export const takesEscape = () => followed > 0

/** Keeps a key from the element that has the focus. */
function keep(event: KeyboardEvent) {
  event.preventDefault()
  event.stopPropagation()
}

/** Does the same with the repetitions of the last key, for as long as the user holds it down. */
function keepRepeats() {
  const end = new AbortController()
  const onKeyDown = (event: KeyboardEvent) => (event.repeat ? keep(event) : end.abort())
  window.addEventListener("keydown", onKeyDown, { signal: end.signal, capture: true })
}

/** Follows the mouse after a press, until the button is released or the returned function is called. */
export function followPointer({ move, release, giveUp }: Following): () => void {
  const end = new AbortController()
  const { signal } = end
  if (giveUp) {
    ++followed
    signal.addEventListener("abort", () => --followed)
  }
  const finish = () => {
    end.abort()
    release?.()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || !giveUp) return
    keep(event)
    keepRepeats()
    end.abort()
    giveUp()
  }
  window.addEventListener("mousemove", move, { signal })
  window.addEventListener("mouseup", finish, { signal })
  window.addEventListener("keydown", onKeyDown, { signal, capture: true })
  return () => end.abort()
}

type Point = Pick<MouseEvent, "clientX" | "clientY">

/** In pixels. A simple click may also move the mouse a little. */
const slack = 5

/** Whether a press has become a drag by now: the pointer has moved by more than some pixels. */
export const isDrag = (press: Point, now: Point, least = slack) =>
  Math.hypot(now.clientX - press.clientX, now.clientY - press.clientY) > least
