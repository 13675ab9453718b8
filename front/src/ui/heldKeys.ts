// Between a wish to go to another place and the page that shows it lie a few moments, in which the old place still has
// the keyboard. What is typed then is for the new one.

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
  while (!ways && held.length) strike(held.shift()!)
}

/** Has to hear of keys before anybody else. */
export function holdKey(event: KeyboardEvent) {
  if (!ways || !event.isTrusted) return
  event.preventDefault()
  event.stopImmediatePropagation()
  held.push(event)
}

/** As if the key were struck only now. What the web view does with keys by itself has to be done here. */
function strike({ key, code, keyCode, ctrlKey, altKey, shiftKey, metaKey }: KeyboardEvent) {
  const place = document.activeElement ?? document.body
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
  if (isFree && isSign) document.execCommand("insertText", false, key)
  if (isFree && key === "Backspace") document.execCommand("delete")
  tell("keyup", { keyCode })
}
