import type { ReactNode } from "react"

import { useAction } from "./useAction"

interface FormProps {
  children: ReactNode
  /** The buttons beside the one that submits. */
  actions?: ReactNode
  submit: string
  onSubmit: () => Promise<unknown>
  className?: string
}

/** Fields, and below them what can be done with them. What the back end refuses stands right there. */
export function Form({ children, actions, submit, onSubmit, className = "" }: FormProps) {
  const { run, busy, error } = useAction(onSubmit)
  return (
    <form
      className={`form ${className}`}
      aria-busy={busy}
      onSubmit={(event) => {
        event.preventDefault()
        run()
      }}
    >
      {children}
      {error && <p role="alert">{error}</p>}
      <div className="form-actions">
        <button className="primary">{submit}</button>
        {actions}
      </div>
    </form>
  )
}

interface FieldProps {
  label: string
  children: ReactNode
}

/** One control with its label. */
export function Field({ label, children }: FieldProps) {
  return (
    <label className="field">
      <span>{label}</span>
      <div>{children}</div>
    </label>
  )
}

/** Several controls with one label. Unlike a field's, it presses none of them. */
export function Group({ label, children }: FieldProps) {
  return (
    <div className="field" role="group" aria-label={label}>
      <span>{label}</span>
      <div>{children}</div>
    </div>
  )
}
