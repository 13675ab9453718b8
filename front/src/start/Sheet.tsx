import type { ReactNode } from "react"

import { type Answers, Buttons } from "../ui/Form"
import { useAction } from "../ui/useAction"
import "./Sheet.css"

interface SheetProps extends Answers {
  title: string
  wide?: boolean
  children?: ReactNode
}

/** One step on the way to a vault. */
export function Sheet({ title, wide, children, ...answers }: SheetProps) {
  const { run, busy, error } = useAction()
  return (
    <form
      className={`sheet ${wide ? "wide" : ""}`}
      aria-busy={busy}
      onSubmit={(event) => {
        event.preventDefault()
        run(answers.main.act)
      }}
    >
      <h1>{title}</h1>
      {children}
      {error && <p role="alert">{error}</p>}
      <Buttons {...answers} run={run} owner />
    </form>
  )
}
