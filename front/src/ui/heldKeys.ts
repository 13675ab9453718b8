// When the user switches to another tab or page, the old one keeps the focus for a few moments. Text that is typed in
// this time belongs to the new one.

import { call } from "../backend"
import { takesEscape } from "./pointer"
import { surprise, typingPause } from "./surprise"

/** In milliseconds. After that, something must have failed, and a window that ignores all keys would be worse. */
const longestHold = 5000

/** The number of changes that are under way. */
let changes = 0
let held: KeyboardEvent[] = []

/** Holds back key presses until a change of tab or page is complete, then sends them to the element that has the focus
 *  there. If the change fails, they are discarded. */
export function holdKeys<Value>(change: Promise<Value>): Promise<Value> {
  const tooLong = new Promise((_, reject) => setTimeout(reject, longestHold))
  holdKeysUntil(Promise.race([change, tooLong]))
  return change
}

/** The same for what may take as long as the user likes, such as a drag. It must come to an end. */
export function holdKeysUntil(end: Promise<unknown>) {
  ++changes
  const nowhere = () => (held = [])
  end.catch(nowhere).then(() => setTimeout(arrive)) // by then, the page has been drawn
}

/** Sends key presses to an element of a pane until `next` returns none; without one, to that which has the focus. If one
 *  of them moves the focus within the pane, the others follow. If the user has gone elsewhere, none does, and if the pane
 *  is no longer shown, they are lost. */
export async function repeatKeys(next: () => KeyboardEvent | undefined, place?: HTMLElement) {
  // In this time, the page is drawn, and what closes gives the focus back.
  const drawn = () => new Promise((resolve) => setTimeout(resolve, 10))
  await drawn()
  place ??= keyboardNow()
  const pane = place.closest("[data-pane]")
  for (let event = next(); event; event = next()) {
    const before = keyboardNow()
    strike(event, place)
    await drawn()
    const now = keyboardNow()
    if (now !== before && pane?.contains(now)) place = now
  }
}

function arrive() {
  --changes
  for (const press of presses) press.place ??= keyboardNow()
  while (!changes && held.length) {
    const event = held.shift()!
    const place = pressAfter(event)?.place
    if (place) strikeIn(place, event)
    else strike(event)
  }
}

/** When the last key was discarded, or what it was meant for has closed. */
let lost = -Infinity

/** Discards keys until the user has paused. For what has the keyboard and closes by itself: the rest of a password must
 *  not be typed into whatever gets the keyboard next. */
export function loseKeys() {
  if (!changes) lost = performance.now() // otherwise it closes because the user goes somewhere else
}

/** Returns for how many milliseconds keys are still discarded if the user presses none. */
export const untilKeysArrive = () => lost + typingPause - performance.now()

/** Recent mouse clicks, with the element that had the focus before each. The web view delivers keys one at a time, so a
 *  click can overtake a key that was pressed before it. That key still belongs to the old element. The same is true when
 *  the window loses the focus. */
let presses: { at: number; place: HTMLElement | null }[] = []
let overtaken = 0

const keyboardNow = () => (document.activeElement ?? document.body) as HTMLElement

/** Must be the first listener for mouse presses, and for `blur` of the window. */
export function notePress({ timeStamp }: Event) {
  lastKey = ""
  presses = presses.filter(({ at }) => timeStamp - at < longestHold)
  presses.push({ at: timeStamp, place: changes ? null : keyboardNow() }) // not known until the change is complete
}

/** Returns the click that has overtaken a key. */
const pressAfter = ({ timeStamp }: KeyboardEvent) => presses.find(({ at }) => timeStamp < at)

/** Must be the first listener for key presses and releases. The web view may deliver a response of the back end
 *  together with an event, and runs its callbacks right after the event's first listener. `holdKey` must come after
 *  those. */
export function countKey(event: KeyboardEvent) {
  if (pressAfter(event)) ++overtaken
}

/** Where the last key was pressed. */
let struck: HTMLElement | null = null
/** Call it when a key has focused the element that it's for. */
export const strikeHere = () => void (struck = keyboardNow())

/** Empty if the mouse has been used since. */
let lastKey = ""
/** A key that is ignored if it's the next one. */
let second = { key: "", until: 0 }

/** Ignores a second press of the key that has just answered a question or chosen from a menu: a hand that trembles may
 *  press Enter twice, which would run what a shell has at its prompt. */
export const ignoreSecondPress = () => (second = { key: lastKey, until: performance.now() + surprise })
/** Keys that may move the focus while they are held down. */
const moving = /^(Tab|Arrow|Page|Home|End)/

/** Whether a key that is held down has opened something else. Its repetitions mean nothing there: Enter would run what a
 *  shell has at its prompt, or write lines into a file. */
const isPast = ({ key, repeat, ctrlKey, altKey }: KeyboardEvent) =>
  repeat && !ctrlKey && !altKey && !moving.test(key) && (changes > 0 || struck !== keyboardNow())

/** When the window got the focus, if no key has been pressed since. */
let returned = Infinity
export const noteReturn = ({ timeStamp }: Event) => (returned = timeStamp)

/** Must be the next listener after `countKey`. */
export function holdKey(event: KeyboardEvent) {
  // If a key was released in another window, the web view takes its next press for a repetition. Real ones follow sooner.
  if (event.repeat && event.timeStamp > returned + surprise)
    Object.defineProperty(event, "repeat", { value: false })
  returned = Infinity
  if (!event.isTrusted || (event.key === "Escape" && takesEscape())) return
  const isSecond = event.key === second.key && event.timeStamp < second.until
  if (!event.repeat) {
    strikeHere()
    lastKey = pressAfter(event) ? "" : event.key
    if (!isSecond) second.key = ""
  }
  const isLost = event.timeStamp < lost + typingPause
  if (isLost) lost = Math.max(lost, event.timeStamp)
  if (isLost || isSecond || isPast(event)) {
    event.preventDefault()
    event.stopImmediatePropagation()
    return
  }
  const place = pressAfter(event)?.place
  if (place ? place === keyboardNow() : !changes) return
  event.preventDefault()
  event.stopImmediatePropagation()
  if (place) strikeIn(place, event)
  else held.push(event)
}

/** Keeps the release of a key from an element that lost the focus just before: a terminal would take it back. Must be the
 *  next listener after `countKey`. */
export function holdRelease(event: KeyboardEvent) {
  if (event.target !== keyboardNow()) event.stopPropagation()
}

/** Waits for all keys that the last click, or the change to another window, has overtaken. The web view delivers the
 *  next key before a response of the back end. So if none came before the response, there are no more. */
export async function overtakenKeys() {
  if (lastKey) return // so everything before it has come, and the next keys must find what this one leads to
  for (let before = -1; before !== overtaken;) {
    // This may run in the middle of a key's event. The web view delivers the next key only once that has ended.
    await new Promise((resolve) => setTimeout(resolve))
    before = overtaken
    await call("window.is_maximized")
  }
}

/** Whether the focus moves only for as long as a key is repeated. */
let borrows = false
/** The element that had the focus when the window lost it. */
let left: EventTarget | null = null

/** Keeps a field from completing or selecting its text while the user is still typing it: the focus is only borrowed, or
 *  another window has it for a while. Must be the first listener for all events of the focus. */
export function holdFocus(event: FocusEvent) {
  const { type, target } = event
  if (target === window) return
  if (type === "blur" || type === "focusout") left = target === document.activeElement ? target : null
  else if (target !== left) left = null
  if (target instanceof HTMLInputElement && (borrows || left)) event.stopImmediatePropagation()
}

/** Sends a key to an element. If it's no longer in the page, it's put back for the duration of the event, which isn't
 *  drawn. */
export function strikeIn(place: HTMLElement, event: KeyboardEvent) {
  const hidden = place.isConnected ? null : (place.getRootNode() as HTMLElement)
  if (hidden) document.body.append(hidden)
  strike(event, place)
  hidden?.remove()
}

/** Inserts text into an editor that isn't focused. Such an editor only inserts at its cursor if it receives an event of
 *  its own. */
function paste(place: HTMLElement, text: string) {
  const clipboardData = new DataTransfer()
  clipboardData.setData("text/plain", text)
  place.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }))
}

/** Repeats a key press. This includes what the web view does on its own for real ones. */
function strike(
  { key, code, keyCode, ctrlKey, altKey, shiftKey, metaKey }: KeyboardEvent,
  place = keyboardNow(),
) {
  const edit = (command: string, text?: string) => {
    const now = keyboardNow()
    const give = (place: HTMLElement) => {
      borrows = true
      place.focus({ preventScroll: true })
      borrows = false
    }
    if (place !== now) give(place)
    if (place === keyboardNow()) document.execCommand(command, false, text)
    if (place !== now) give(now)
  }
  const tell = (type: string, codes: KeyboardEventInit) =>
    place.dispatchEvent(
      new KeyboardEvent(type, {
        ...{ key, code, ctrlKey, altKey, shiftKey, metaKey, ...codes },
        ...{ bubbles: true, cancelable: true, composed: true },
      }),
    )
  const isSign = [...key].length === 1 && !ctrlKey && !altKey && !metaKey
  const charCode = key.codePointAt(0)!
  const isFree =
    tell("keydown", { keyCode }) && (!isSign || tell("keypress", { keyCode: charCode, charCode }))
  if (isFree && isSign && place !== keyboardNow() && place.isContentEditable) paste(place, key)
  else if (isFree && isSign) edit("insertText", key)
  if (isFree && key === "Backspace") edit("delete")
  if (isFree && key === "Delete") edit("forwardDelete")
  if (isFree && ctrlKey && keyCode === 65) edit("selectAll")
  if (isFree && key === "Enter" && place === keyboardNow() && place instanceof HTMLInputElement)
    place.form?.requestSubmit()
  if (place === keyboardNow()) tell("keyup", { keyCode }) // a terminal would take the focus on this event
}
