interface Following {
  move: (event: MouseEvent) => unknown
  /** The button has been released. */
  release?: () => unknown
  /** Escape was struck instead. */
  giveUp?: () => unknown
}

/** Follows the pointer after a press, until the button is released or the function that it gives is called. */
export function followPointer({ move, release, giveUp }: Following): () => void {
  const end = new AbortController()
  const { signal } = end
  const finish = () => {
    end.abort()
    release?.()
  }
  const hear = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || !giveUp) return
    event.stopPropagation()
    end.abort()
    giveUp()
  }
  window.addEventListener("mousemove", move, { signal })
  window.addEventListener("mouseup", finish, { signal })
  window.addEventListener("keydown", hear, { signal, capture: true })
  return () => end.abort()
}

type Point = Pick<MouseEvent, "clientX" | "clientY">

/** In pixels: a hand that only presses moves the pointer too. */
const slack = 5

/** Whether a press has become a drag by now. */
export const isDrag = (press: Point, now: Point) =>
  Math.hypot(now.clientX - press.clientX, now.clientY - press.clientY) > slack
