import { useState } from "react"

import { Secret } from "./Form"

interface NewPasswordProps {
  value: NewPassword
  change: (value: NewPassword) => void
  label?: string
  autoFocus?: boolean
}

/** A password that doesn't exist yet is written twice. */
export interface NewPassword {
  first: string
  again: string
}

export const useNewPassword = () => useState<NewPassword>({ first: "", again: "" })

export function NewPasswordFields({ value, change, label = "Password", autoFocus }: NewPasswordProps) {
  return (
    <>
      <Secret
        label={label}
        value={value.first}
        change={(first) => change({ ...value, first })}
        autoFocus={autoFocus}
      />
      <Secret label="Confirm" value={value.again} change={(again) => change({ ...value, again })} />
    </>
  )
}

/** The password, if it was written in the same way twice. It may be none. */
export function sure({ first, again }: NewPassword): string {
  if (first && !again) throw "Enter the password again to confirm it."
  if (first !== again) throw "The passwords don’t match."
  return first
}

/** The same where there has to be one: an empty field is no wish to go without. */
export function needed(password: NewPassword): string {
  const written = sure(password)
  if (!written) throw "Enter a new password."
  return written
}
