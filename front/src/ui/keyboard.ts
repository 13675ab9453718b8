// Where the keyboard is. It belongs to what is shown: to a terminal, a list, a field. Title bar, tabs and buttons
// don't take it when they are pressed, and what lay over the page gives it back. All of that is decided here.

import { type KeyboardEvent, useEffect, useRef } from "react"

import { countKey, holdKey, notePress } from "./heldKeys"

/** For the element that has the keyboard when nobody else wants it. Of several that show, the last one gets it. */
export const ownsKeyboard = { "data-keyboard": "" }

const fields = "input, textarea, select, [tabindex='0'], [contenteditable]"

/** A notice has it only so that its text can be selected. */
const hasKeyboard = () => !!document.activeElement && !document.activeElement.matches("body, .notice")

/** Gives the keyboard to the first field of a question, or else to its main button. */
export const enterQuestion = (question: HTMLElement) =>
  question.querySelector<HTMLElement>("input, .main")!.focus({ preventScroll: true })

/** Gives the keyboard to what is shown. */
export function giveKeyboard() {
  const owners = [...document.querySelectorAll<HTMLElement>("[data-keyboard]")]
  const owner = owners.findLast((owner) => owner.checkVisibility())
  if (owner?.matches(".question")) enterQuestion(owner)
  else owner?.focus({ preventScroll: true })
}

/** The same, unless something has it already. */
export const offerKeyboard = () => void (hasKeyboard() || giveKeyboard())

/** For a place whose keys are for something inside of it. React wouldn't hear of a window that gets the keyboard after
 *  the place has asked for it. */
export function passKeyboardOn(place: HTMLElement, focus: () => void) {
  place.onfocus = focus
}

/** Gives the keyboard to the panel that opens beside a list. */
export const enterPanel = () =>
  void setTimeout(() => document.querySelector<HTMLElement>(`.panel :is(${fields})`)?.focus())

/** For what lies over the page for a while: when it goes, the keyboard goes back to where it was. That is in the ref,
 *  for what appears together with a field that takes the keyboard first. */
export function useKeyboardAfter() {
  const place = useRef(document.activeElement as HTMLElement | null)
  const giveBack = () => {
    const before = place.current
    if (!hasKeyboard() && before?.matches(fields) && before.checkVisibility())
      before.focus({ preventScroll: true })
    offerKeyboard()
  }
  useEffect(() => () => void setTimeout(giveBack), [])
  return place
}

/** Keeps Tab inside of what lies over the page: from the last control it goes to the first one. */
export function keepTabInside(event: KeyboardEvent<HTMLElement>) {
  if (event.key !== "Tab") return
  const all = event.currentTarget.querySelectorAll<HTMLElement>("button, input, textarea, select, .rows")
  const controls = [...all].filter(({ tabIndex }) => tabIndex >= 0)
  const at = controls.indexOf(event.target as HTMLElement) + (event.shiftKey ? -1 : 1)
  event.preventDefault()
  controls.at(at % controls.length)!.focus()
}

const takesPress = (place: Element) =>
  place.closest(fields) || place.closest("label") || getComputedStyle(place).webkitUserSelect === "text"

/** The web view pastes the selection into what has the keyboard, wherever the middle button was pressed. */
function keepPaste(event: MouseEvent) {
  const place = (event.target as Element).closest("input, textarea, [contenteditable], .terminal-place")
  if (event.button === 1 && !place?.contains(document.activeElement)) event.preventDefault()
}

export function watchKeyboard() {
  window.addEventListener("keydown", countKey, true)
  window.addEventListener("keyup", countKey, true)
  window.addEventListener("keydown", holdKey, true)
  window.addEventListener("mousedown", notePress, true)
  window.addEventListener(
    "mousedown",
    (event) => takesPress(event.target as Element) || event.preventDefault(),
    true,
  )
  window.addEventListener("mouseup", keepPaste, true)
  // Who selects text in the page wants to copy it. All else that is typed is for what is shown.
  window.addEventListener(
    "keydown",
    () => hasKeyboard() || getSelection()?.toString() || giveKeyboard(),
    true,
  )
}
