import { type ReactNode, useEffect, useLayoutEffect, useRef } from "react"

import { type Answers, Buttons } from "../ui/Form"
import { keepTabInside, offerKeyboard } from "../ui/keyboard"
import { useDescription } from "../ui/screenReader"
import { guard } from "../ui/surprise"
import { useAction } from "../ui/useAction"
import { KeyringWait } from "./KeyringWait"
import "./Sheet.css"

interface SheetProps extends Answers {
  title: string
  wide?: boolean
  /** Whether to ignore keys at first. For a page that appears while the user may still be typing, and that can't be
   *  shown again. */
  once?: boolean
  /** Whether something in it gets the focus in place of the main button. */
  aside?: boolean
  children?: ReactNode
}

/** One step of creating or opening a vault. */
export function Sheet({ title, wide, once, aside, children, ...answers }: SheetProps) {
  const { run, busy, error } = useAction()
  const form = useRef<HTMLFormElement>(null)
  useLayoutEffect(() => (once ? guard(form.current) : undefined), [])
  useDescription(form)
  useEffect(offerKeyboard, [])
  const leave = answers.others?.find((action) => action && action.keys === "Escape")
  return (
    <form
      ref={form}
      role="dialog"
      aria-label={title}
      className={`sheet ${wide ? "wide" : ""}`}
      aria-busy={busy}
      onSubmit={(event) => {
        event.preventDefault()
        run(answers.main.act)
      }}
      onKeyDown={(event) => {
        if (event.key === "Escape" && leave) run(leave.act)
        keepTabInside(event)
      }}
    >
      <h1>{title}</h1>
      {children}
      <p role="alert">{error}</p>
      {busy && <KeyringWait />}
      <Buttons {...answers} run={run} owner={!aside} />
    </form>
  )
}
