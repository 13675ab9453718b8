import { type ComponentProps, type KeyboardEvent, type ReactNode, useRef } from "react"

import type { Action, Actions } from "./actions"
import { overtakenKeys } from "./heldKeys"
import { ownsKeyboard } from "./keyboard"
import "./Form.css"

interface FieldProps {
  label: string
  children: ReactNode
}

/** A control with its label. */
export function Field({ label, children }: FieldProps) {
  return (
    <label className="field">
      <span>{label}</span>
      <div>{children}</div>
    </label>
  )
}

interface GroupProps extends FieldProps {
  /** Why an action of its controls has failed. */
  error?: string | undefined
}

/** Scrolls to a text that appears because the user has pressed a button above it. */
const showAll = (text: HTMLElement | null) => text?.scrollIntoView({ block: "nearest" })

/** Several controls with one label. Clicking the label activates none of them. */
export function Group({ label, children, error }: GroupProps) {
  return (
    <div className="field" role="group" aria-label={label}>
      <span>{label}</span>
      <div>
        {children}
        {error && (
          <p role="alert" ref={showAll}>
            {error}
          </p>
        )}
      </div>
    </div>
  )
}

interface SecretProps extends ComponentProps<"input"> {
  label: string
  value: string
  change: (value: string) => void
}

/** A field for a password or another secret. */
export const Secret = ({ label, value, change, ...rest }: SecretProps) => (
  <Field label={label}>
    <input type="password" value={value} onChange={(event) => change(event.target.value)} {...rest} />
  </Field>
)

interface ChoiceProps<Value extends string> {
  label: string
  value: Value
  /** The values with their labels. */
  options: Record<Value, string> | readonly (readonly [Value, string])[]
  choose: (value: Value) => void
}

/** A drop-down list of values. */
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

/** Props for a field that mustn't stay empty. Screen readers would otherwise call it invalid as soon as a form opens. */
export const notYetInvalid = (value: unknown) => ({ "aria-invalid": value ? undefined : false })

interface PortProps extends Omit<ComponentProps<"input">, "value"> {
  label: string
  /** Null while the text isn't a number. */
  value: number | null
  change: (value: number | null) => void
}

/** A field for a port. Its visible label is that of the group around it. */
export const Port = ({ label, value, change, ...rest }: PortProps) => (
  <input
    type="number"
    min={1}
    max={65535}
    required
    aria-label={label}
    {...notYetInvalid(value)}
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
  /** The main button. Enter in a field of the form presses it too. */
  main: Action
  /** Buttons beside the main one. */
  others?: Actions | undefined
  /** A separate button on the left. */
  apart?: Action | undefined
  /** A separate button for what can't be undone. */
  danger?: Action | undefined
}

interface ButtonsProps extends Answers {
  run: (act: () => unknown) => void
  /** Whether the main button gets the focus when nothing else on the page has it. */
  owner?: boolean
}

/** The buttons of a form. Each kind is always in the same place. */
export function Buttons({ main, others = [], apart, danger, run, owner }: ButtonsProps) {
  const latest = useRef<Actions>([])
  latest.current = [danger, apart, ...others]
  /** The end of a text that was typed just before the click may arrive after it, and changes what the button does. */
  const press = async ({ label }: Action) => {
    await overtakenKeys()
    const action = latest.current.find((action) => action && action.label === label)
    if (action) await action.act()
  }
  const button = (className: string) => (action: Actions[number]) =>
    action && (
      <button
        key={action.label}
        type="button"
        className={className}
        onClick={() => (action.keys === "Escape" ? action.act() : run(() => press(action)))}
      >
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

/** Moves between buttons with the arrow keys. */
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
  /** Whether another field is focused first. */
  aside?: boolean | undefined
  /** The name if the field is empty. */
  placeholder?: string
}

/** The field for a name, which usually has one already. */
export const NameOf = ({ value, change, aside, placeholder }: NameOfProps) => (
  <Field label="Name">
    <input
      autoFocus={!aside}
      onFocus={(event) => event.target.select()}
      placeholder={placeholder}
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
