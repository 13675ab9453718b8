import { redo, undo } from "@codemirror/commands"
import { useEffect, useLayoutEffect, useRef } from "react"

import { call } from "../../backend"
import { useActions } from "../../ui/actions"
import { ownsKeyboard, passKeyboardOn } from "../../ui/keyboard"
import { useTextSize } from "../terminal/textSize"
import { editorOn } from "./editors"

interface TextPlaceProps {
  pane: string
  inUse: boolean
  /** Whether the text is read-only. */
  locked: boolean
}

/** The element in which an editor shows its text. */
export function TextPlace({ pane, inUse, locked }: TextPlaceProps) {
  const editor = editorOn(pane)
  const { view } = editor
  const place = useRef<HTMLDivElement>(null)
  const fontSize = useTextSize(({ value }) => value)
  useLayoutEffect(() => editor.show(place.current!), [editor])
  useLayoutEffect(() => passKeyboardOn(place.current!, () => view.focus()), [view])
  useEffect(() => view.requestMeasure(), [view, fontSize])

  const copy = async () => {
    const { state } = view
    const { from, to } = state.selection.main
    if (from < to) await call("clipboard-manager.write_text", { text: state.sliceDoc(from, to) })
  }
  const put = (text: string) =>
    view.dispatch(view.state.replaceSelection(text), { scrollIntoView: true, userEvent: "input.paste" })
  useEffect(() => hearSelection(place.current!, (text) => locked || put(text)), [view, locked])
  const actions = useActions(() => [
    [
      { label: "Copy", act: copy },
      !locked && { label: "Cut", act: () => copy().then(() => put("")) },
      !locked && { label: "Paste", act: async () => put(await call("clipboard-manager.read_text")) },
    ],
    [
      !locked && { label: "Undo", keys: "Ctrl+Z", act: () => undo(view) },
      !locked && { label: "Redo", keys: "Ctrl+Shift+Z", act: () => redo(view) },
    ],
  ])
  return (
    <div className="text-actions" ref={actions}>
      <div
        className="text-place"
        ref={place}
        style={{ fontSize }}
        tabIndex={-1}
        {...(inUse && ownsKeyboard)}
      />
    </div>
  )
}

/** Pastes the selection on a middle click. The web view's paste event carries the clipboard instead; the selected text
 *  only comes with the `beforeinput` event that follows. */
function hearSelection(place: HTMLElement, put: (text: string) => unknown) {
  const end = new AbortController()
  const options = { capture: true, signal: end.signal }
  let middle = false
  place.addEventListener("mouseup", ({ button }) => void (middle = button === 1), options)
  place.addEventListener("keydown", () => void (middle = false), options)
  place.addEventListener("paste", (event) => middle && event.stopPropagation(), options)
  place.addEventListener(
    "beforeinput",
    (event) => {
      if (!middle || event.inputType !== "insertFromPaste") return
      middle = false
      event.preventDefault()
      event.stopPropagation()
      put(event.dataTransfer?.getData("text/plain") ?? "")
    },
    options,
  )
  return () => end.abort()
}
