// Decides which element has the keyboard focus. It belongs to the main content: a terminal, a list, a field. Clicks on
// the title bar, tabs and buttons leave it there, and menus and questions return it when they close.

import { type KeyboardEvent, useEffect, useRef } from "react"

import { strokeOf } from "./actions"
import { completeKeyCodes } from "./foreignKeys"
import {
  countKey,
  holdFocus,
  holdKey,
  holdRelease,
  notePress,
  noteReturn,
  strikeHere,
  untilKeysArrive,
} from "./heldKeys"

/** Attributes for the element that gets the focus when nothing else has it. If several are visible, the last one gets
 *  it. */
export const ownsKeyboard = { "data-keyboard": "" }

const fields = "input, textarea, select, [tabindex='0'], [contenteditable]"

/** A notice doesn't count: it's only focused so that its text can be selected. */
const hasKeyboard = () => !!document.activeElement && !document.activeElement.matches("body, .notice")

/** Focuses the first field of a question, or else its main button. */
export const enterQuestion = (question: HTMLElement) =>
  question.querySelector<HTMLElement>("input, .main")!.focus({ preventScroll: true })

/** Focuses the main content. */
export function giveKeyboard() {
  const owners = [...document.querySelectorAll<HTMLElement>("[data-keyboard]")]
  const owner = owners.findLast((owner) => owner.checkVisibility())
  if (owner?.matches(".question")) enterQuestion(owner)
  else owner?.focus({ preventScroll: true })
}

/** Focuses the main content unless something else has the focus. */
export const offerKeyboard = () => void (hasKeyboard() || giveKeyboard())

/** Passes the focus on from an element to something inside it. React's `onFocus` would miss it if the window itself is
 *  focused after the element. */
export function passKeyboardOn(place: HTMLElement, focus: () => void) {
  place.onfocus = focus
}

/** Focuses the panel that opens beside a list. */
export const enterPanel = () =>
  void setTimeout(() => document.querySelector<HTMLElement>(`.panel :is(${fields})`)?.focus())

/** For menus, questions and the like: restores the previous focus when they close. The returned ref contains the
 *  element. Change it if a field of the new element has taken the focus before this hook runs. */
export function useKeyboardAfter() {
  const place = useRef(document.activeElement as HTMLElement | null)
  const giveBack = () => {
    // Until then, an input method would type into the element, although it gets no keys.
    const wait = untilKeysArrive()
    if (wait > 0) return void setTimeout(giveBack, wait)
    const before = place.current
    if (!hasKeyboard() && before?.matches(fields) && before.checkVisibility())
      before.focus({ preventScroll: true })
    offerKeyboard()
  }
  useEffect(() => () => void setTimeout(giveBack), [])
  return place
}

/** Keeps Tab inside an element, from the last control to the first one. */
export function keepTabInside(event: KeyboardEvent<HTMLElement>) {
  if (event.key !== "Tab") return
  const all = event.currentTarget.querySelectorAll<HTMLElement>(
    "button, input, textarea, select, [tabindex='0']",
  )
  const controls = [...all].filter(
    (control) => control.tabIndex >= 0 && !control.matches(":disabled") && control.checkVisibility(),
  )
  const from = controls.findIndex((control) => control.contains(event.target as HTMLElement))
  const at = from + (event.shiftKey ? -1 : 1)
  event.preventDefault()
  controls.at(at % controls.length)!.focus()
}

/** Also a button in text that can be selected doesn't take the keyboard. */
const takesPress = (place: Element) =>
  place.closest(fields) ||
  place.closest("label") ||
  (!place.closest("button") && getComputedStyle(place).webkitUserSelect === "text")

/** Prevents pasting with the middle button outside the focused field. The web view would paste the selection into that
 *  field, wherever the button was pressed. */
function keepPaste(event: MouseEvent) {
  const place = (event.target as Element).closest("input, textarea, [contenteditable], .terminal-place")
  if (event.button === 1 && !place?.contains(document.activeElement)) event.preventDefault()
}

/** Keeps the clipboard if there is nothing to copy. Outside of text fields, the web view would empty it. */
function keepCopied(event: globalThis.KeyboardEvent) {
  const copies = ["Ctrl+C", "Ctrl+Insert"].includes(strokeOf(event))
  if (copies && !getSelection()?.toString() && !(event.target as Element).matches(":read-write"))
    event.preventDefault()
}

export function watchKeyboard() {
  completeKeyCodes()
  window.addEventListener("keydown", countKey, true)
  window.addEventListener("keyup", countKey, true)
  window.addEventListener("keydown", holdKey, true)
  window.addEventListener("keyup", holdRelease, true)
  window.addEventListener("mousedown", notePress, true)
  window.addEventListener("blur", notePress) // elements' own don't bubble
  window.addEventListener("focus", noteReturn)
  for (const type of ["focus", "focusin", "blur", "focusout"] as const)
    window.addEventListener(type, holdFocus, true)
  window.addEventListener(
    "mousedown",
    (event) => takesPress(event.target as Element) || event.preventDefault(),
    true,
  )
  window.addEventListener("mouseup", keepPaste, true)
  window.addEventListener("keydown", keepCopied)
  // If text on the page is selected, the user may want to copy it. Otherwise, keys go to the main content.
  const enter = (event: globalThis.KeyboardEvent) => {
    if (hasKeyboard() || getSelection()?.toString()) return
    giveKeyboard()
    strikeHere()
    if (event.key === "Tab") event.preventDefault() // it has arrived, and would go on to the next control
  }
  window.addEventListener("keydown", enter, true)
}
