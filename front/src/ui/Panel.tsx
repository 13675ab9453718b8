import { type ReactNode, useContext, useEffect, useRef } from "react"

import { useActions } from "./actions"
import { type Answers, Buttons } from "./Form"
import { ignoreSecondPress } from "./heldKeys"
import { useKeyboardAfter } from "./keyboard"
import { PanelInputContext } from "./pagePanel"
import { plain } from "./text"
import { useAction } from "./useAction"
import "./Panel.css"

interface PanelProps extends Omit<Answers, "apart"> {
  title: string
  close: () => void
  /** Whether there is a button that closes the panel without the main action. Escape always does. */
  canCancel?: boolean
  /** Whether its fields are those of an entry. Cancelling then asks first if the user has changed one. */
  edits?: boolean
  children: ReactNode
}

/** Shows or edits one entry of a list, beside that list. */
export function Panel(props: PanelProps) {
  const { title, close, canCancel = true, edits, main, others = [], danger, children } = props
  const { run, sends, error } = useAction()
  const input = useContext(PanelInputContext)!
  const leave = async () => {
    if (await input.mayClose()) close()
  }
  const once = (act: () => unknown) => () => {
    ignoreSecondPress() // it would open what is selected in the list
    return act()
  }
  const cancel = { label: "Cancel", keys: "Escape", act: leave }
  const form = useRef<HTMLFormElement>(null)
  const actions = useActions(() => [[cancel]])
  useEffect(() => actions(form.current) as () => void, [])
  useKeyboardAfter()
  // The browser checks the fields only for the main button.
  const checked = others.map(
    (action) => action && { ...action, act: once(() => form.current!.reportValidity() && action.act()) },
  )
  return (
    <form
      ref={form}
      className="panel on-top"
      aria-label={title}
      onChange={() => edits && input.change()}
      {...sends({ act: once(main.act) })}
    >
      {children}
      {error && (
        <p role="alert" ref={(text) => text?.scrollIntoView({ block: "nearest" })}>
          {error}
        </p>
      )}
      {/* Shown at the top, but after the fields in the tab order. */}
      <header>
        <h2>{plain(title)}</h2>
        <Buttons main={main} others={[canCancel && cancel, ...checked]} run={run} />
      </header>
      {danger && (
        <button type="button" className="danger" onClick={() => run(danger.act)}>
          {danger.label}
        </button>
      )}
    </form>
  )
}
