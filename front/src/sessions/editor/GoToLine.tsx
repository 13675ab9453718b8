import { EditorView } from "@codemirror/view"
import { type KeyboardEvent, useState } from "react"

import { useKeyboardAfter } from "../../ui/keyboard"
import "../../ui/Find.css"

/** Asks for a line number and moves the cursor there. */
export function GoToLine({ view, close }: { view: EditorView; close: () => void }) {
  const [number, setNumber] = useState("")
  const { doc } = view.state
  useKeyboardAfter()
  const go = () => {
    const { from } = doc.line(Math.min(Math.max(Number(number), 1), doc.lines))
    view.dispatch({ selection: { anchor: from }, effects: EditorView.scrollIntoView(from, { y: "center" }) })
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === "Enter" && number) go()
    else if (event.key !== "Escape") return
    event.preventDefault()
    close()
  }
  return (
    <div className="find" role="search">
      <div>
        <input
          autoFocus
          aria-label="Go to line"
          placeholder="Line"
          inputMode="numeric"
          value={number}
          onKeyDown={onKeyDown}
          onChange={(event) => setNumber(event.target.value.replace(/\D/g, ""))}
        />
        <small className="figures">of {doc.lines}</small>
      </div>
    </div>
  )
}
