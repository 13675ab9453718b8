// Between a wish to go to another place and the page that shows it lie a few moments, in which the old place still has
// the keyboard. What is typed then is for the new one.

import { call } from "../backend"

/** In milliseconds. By then something is wrong, and a window that takes no keys would be worse. */
const longest = 5000

let ways = 0
let held: KeyboardEvent[] = []

/** Holds the keys that are struck until the page shows where this leads, and then gives them to what has the keyboard
 *  there. If it leads nowhere, they are for nobody. */
export function holdKeys<Value>(way: Promise<Value>): Promise<Value> {
  ++ways
  const tooLong = new Promise((_, reject) => setTimeout(reject, longest))
  const nowhere = () => (held = [])
  Promise.race([way, tooLong])
    .catch(nowhere)
    .then(() => setTimeout(arrive)) // the page has been drawn by then
  return way
}

function arrive() {
  --ways
  for (const press of presses) press.place ??= keyboardNow()
  while (!ways && held.length) {
    const event = held.shift()!
    const place = pressAfter(event)?.place
    if (place) strikeIn(place, event)
    else strike(event)
  }
}

/** Presses of the pointer, with what had the keyboard until then. They overtake keys, which the web view hands over one
 *  at a time: a key that was struck before a press is still for that place. */
let presses: { at: number; place: HTMLElement | null }[] = []
let overtaken = 0

const keyboardNow = () => (document.activeElement ?? document.body) as HTMLElement

/** Has to hear of presses before anybody else. */
export function notePress({ timeStamp }: MouseEvent) {
  presses = presses.filter(({ at }) => timeStamp - at < longest)
  presses.push({ at: timeStamp, place: ways ? null : keyboardNow() }) // who is on a way is known when it ends
}

/** The press that has overtaken a key. */
const pressAfter = ({ timeStamp }: KeyboardEvent) => presses.find(({ at }) => timeStamp < at)

/** Has to hear of keys before anybody else, also when they are released. What an answer of the back end sets off may
 *  have waited for the next event, and runs as soon as its first listener has returned: `holdKey` must come after it. */
export function countKey(event: KeyboardEvent) {
  if (pressAfter(event)) ++overtaken
}

/** Has to hear of keys next. */
export function holdKey(event: KeyboardEvent) {
  if (!event.isTrusted) return
  const place = pressAfter(event)?.place
  if (place ? place === keyboardNow() : !ways) return
  event.preventDefault()
  event.stopImmediatePropagation()
  if (place) strikeIn(place, event)
  else held.push(event)
}

/** Waits for all keys that the last press has overtaken. The web view hands the next one over before it brings an answer
 *  of the back end: when none came with that, there are no more. */
export async function overtakenKeys() {
  for (let before = -1; before !== overtaken;) {
    before = overtaken
    await call("window.is_maximized")
  }
}

/** What has gone out of sight since is put back for this moment, which nobody sees. */
function strikeIn(place: HTMLElement, event: KeyboardEvent) {
  const hidden = place.isConnected ? null : (place.getRootNode() as HTMLElement)
  if (hidden) document.body.append(hidden)
  strike(event, place)
  hidden?.remove()
}

/** An editor that has lost the keyboard knows where it's written only when it's told by itself. */
function paste(place: HTMLElement, text: string) {
  const clipboardData = new DataTransfer()
  clipboardData.setData("text/plain", text)
  place.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }))
}

/** As if the key were struck only now. What the web view does with keys by itself has to be done here. */
function strike(
  { key, code, keyCode, ctrlKey, altKey, shiftKey, metaKey }: KeyboardEvent,
  place = keyboardNow(),
) {
  const edit = (command: string, text?: string) => {
    const now = keyboardNow()
    if (place !== now) place.focus({ preventScroll: true })
    if (place === keyboardNow()) document.execCommand(command, false, text)
    if (place !== now) now.focus({ preventScroll: true })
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
  if (place === keyboardNow()) tell("keyup", { keyCode }) // a terminal would take the keyboard back with it
}
