import { Question } from "../../ui/Question"
import { closeQuestion, openQuestion } from "../../ui/questions"
import { counted } from "../../ui/text"
import { lineCount, pasteable } from "./paste"
import { paste as pasteHere, screenOf } from "./terminals"
import { giveToAll, receiversOf } from "./typingInAll"

/** The most characters to show. More would stop the page for seconds. */
const longestShownPaste = 50_000

/** Pastes text into a terminal, and into all others that receive its input. Every paste goes through here. The user
 *  confirms text that a shell would run line by line. */
export function pasteInto(pane: string, pasted: string) {
  const text = pasteable(pasted)
  if (!text) return
  const panes = receiversOf(pane)
  const paste = () => giveToAll(pane, (id) => panes.includes(id) && pasteHere(id, text))
  const lines = lineCount(text)
  if (lines === 1 || panes.every((id) => screenOf(id).takesPastes())) return paste()

  const id = `paste-${pane}`
  const close = () => closeQuestion(id)
  openQuestion({
    id,
    place: pane,
    show: () => (
      <Question
        title={`Paste ${counted(lines, "line")}${panes.length > 1 ? ` into all ${panes.length} panes` : ""}?`}
        main={{ label: "Don’t paste", keys: "Escape", act: close }}
        apart={{ label: "Paste", act: () => (close(), paste()) }}
      >
        <p className="quiet">The host may run each line as soon as it’s pasted.</p>
        <pre>{text.slice(0, longestShownPaste)}</pre>
        {text.length > longestShownPaste && <p className="quiet">Only the beginning is shown.</p>}
      </Question>
    ),
  })
}

/** Handles the pastes that the web view starts itself: with Shift+Insert, and with the middle button. Returns the
 *  function that ends this. */
export function hearPastes(pane: string, place: HTMLElement) {
  const end = new AbortController()
  const on = <E extends Event>(type: string, listener: (event: E) => void) =>
    place.addEventListener(type, listener as EventListener, { capture: true, signal: end.signal })
  const take = (event: Event, text: string) => {
    event.preventDefault()
    event.stopPropagation()
    pasteInto(pane, text)
  }
  // The middle button pastes the selection. The web view's paste event carries the clipboard instead; the selected text
  // is only available once it's in the field.
  let selection = false
  on<MouseEvent>("mouseup", (event) => {
    const isMiddle = event.button === 1
    selection = isMiddle && !screenOf(pane).givesAway(event)
    if (isMiddle && !selection) event.preventDefault() // else the web view would paste, too
  })
  on<ClipboardEvent>("paste", (event) => {
    if (!selection) return take(event, event.clipboardData?.getData("text/plain") ?? "")
    event.stopPropagation()
    ;(event.target as HTMLTextAreaElement).value = ""
  })
  on<InputEvent>("input", (event) => {
    if (event.inputType !== "insertFromPaste") return
    selection = false
    const field = event.target as HTMLTextAreaElement
    const text = field.value
    field.value = ""
    take(event, text)
  })
  return () => end.abort()
}
