import { type ReactNode, useEffect, useRef } from "react"

import { useActions } from "./actions"
import { type Answers, Buttons } from "./Form"
import { useKeyboardAfter } from "./keyboard"
import { plain } from "./text"
import { useAction } from "./useAction"
import "./Panel.css"

interface PanelProps extends Omit<Answers, "apart"> {
  title: string
  /** The action of Escape. */
  close: () => void
  children: ReactNode
}

/** Shows or edits one entry of a list, beside that list. */
export function Panel({ title, close, main, others, danger, children }: PanelProps) {
  const { run, sends, error } = useAction()
  const cancel = { label: "Cancel", keys: "Escape", act: close }
  const form = useRef<HTMLFormElement>(null)
  const actions = useActions(() => [[cancel]])
  useEffect(() => actions(form.current) as () => void, [])
  useKeyboardAfter()
  // The browser checks the fields only for the main button.
  const checked = others?.map(
    (action) =>
      action && {
        ...action,
        act: () => (action.act === close || form.current!.reportValidity()) && action.act(),
      },
  )
  return (
    <form ref={form} className="panel on-top" aria-label={title} {...sends(main)}>
      {children}
      {error && (
        <p role="alert" ref={(text) => text?.scrollIntoView({ block: "nearest" })}>
          {error}
        </p>
      )}
      {/* Shown at the top, but after the fields in the tab order. */}
      <header>
        <h2>{plain(title)}</h2>
        <Buttons main={main} others={checked ?? [cancel]} run={run} />
      </header>
      {danger && (
        <button type="button" className="danger" onClick={() => run(danger.act)}>
          {danger.label}
        </button>
      )}
    </form>
  )
}
