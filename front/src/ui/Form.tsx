import type { ComponentProps, KeyboardEvent, ReactNode } from "react"

import type { Action, Actions } from "./actions"
import { ownsKeyboard } from "./keyboard"
import "./Form.css"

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

interface SecretProps extends ComponentProps<"input"> {
  label: string
  value: string
  change: (value: string) => void
}

/** A password, or something like it. */
export const Secret = ({ label, value, change, ...rest }: SecretProps) => (
  <Field label={label}>
    <input type="password" value={value} onChange={(event) => change(event.target.value)} {...rest} />
  </Field>
)

interface ChoiceProps<Value extends string> {
  label: string
  value: Value
  /** The values with their texts. */
  options: Record<Value, string> | [Value, string][]
  choose: (value: Value) => void
}

/** One of several values. */
export function Choice<Value extends string>({ label, value, options, choose }: ChoiceProps<Value>) {
  const all = Array.isArray(options) ? options : (Object.entries(options) as [Value, string][])
  return (
    <Field label={label}>
      <select value={value} onChange={(event) => choose(event.target.value as Value)}>
        {all.map(([value, text]) => (
          <option key={value} value={value}>
            {text}
          </option>
        ))}
      </select>
    </Field>
  )
}

interface PortProps extends Omit<ComponentProps<"input">, "value"> {
  label: string
  /** Null as long as it's no number. */
  value: number | null
  change: (value: number | null) => void
}

/** The field of a port, which stands beside or below others with one label. */
export const Port = ({ label, value, change, ...rest }: PortProps) => (
  <input
    type="number"
    min={1}
    max={65535}
    required
    aria-label={label}
    value={value ?? ""}
    onChange={(event) => change(event.target.valueAsNumber || null)}
    {...rest}
  />
)

interface CheckProps {
  label: string
  checked: boolean
  change: (checked: boolean) => void
}

export function Check({ label, checked, change }: CheckProps) {
  return (
    <label className="check">
      <input type="checkbox" checked={checked} onChange={(event) => change(event.target.checked)} />
      {label}
    </label>
  )
}

export interface Answers {
  /** The filled one. Enter in a field of its form presses it. */
  main: Action
  /** Those beside it. */
  others?: Actions | undefined
  /** One that stands apart, at the left. */
  apart?: Action | undefined
  /** One that stands there because it can't be undone. */
  danger?: Action | undefined
}

interface ButtonsProps extends Answers {
  run: (act: () => unknown) => void
  /** Whether the main one has the keyboard when nobody else wants it. */
  owner?: boolean
}

/** What can be done with what stands beside these buttons. Each kind always has the same place. */
export function Buttons({ main, others = [], apart, danger, run, owner }: ButtonsProps) {
  const button = (className: string) => (action: Actions[number]) =>
    action && (
      <button key={action.label} type="button" className={className} onClick={() => run(action.act)}>
        {action.label}
      </button>
    )
  return (
    <div className="buttons" onKeyDown={walk}>
      {button("danger apart")(danger)}
      {button("apart")(apart)}
      {others.map(button(""))}
      <button className="main" {...(owner && ownsKeyboard)}>
        {main.label}
      </button>
    </div>
  )
}

/** Arrows go from button to button. */
function walk({ key, target, currentTarget }: KeyboardEvent<HTMLElement>) {
  const step = { ArrowLeft: -1, ArrowRight: 1 }[key]
  const buttons = [...currentTarget.querySelectorAll("button")]
  if (step) buttons[buttons.indexOf(target as HTMLButtonElement) + step]?.focus()
}

interface TextProps {
  value: string
  change: (value: string) => void
}

interface NameOfProps extends TextProps {
  /** Something else has the keyboard. */
  aside?: boolean | undefined
}

/** The name of something that has one already, most of the time. */
export const NameOf = ({ value, change, aside }: NameOfProps) => (
  <Field label="Name">
    <input
      autoFocus={!aside}
      onFocus={(event) => event.target.select()}
      value={value}
      onChange={(event) => change(event.target.value)}
    />
  </Field>
)

export const Notes = ({ value, change }: TextProps) => (
  <Field label="Notes">
    <textarea rows={3} value={value} onChange={(event) => change(event.target.value)} />
  </Field>
)
