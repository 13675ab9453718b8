import { useState } from "react"

import { Secret } from "./Form"

interface NewPasswordProps {
  value: NewPassword
  change: (value: NewPassword) => void
  label?: string
  autoFocus?: boolean
}

/** A new password, which the user enters twice. */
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

/** Returns the password, which may be empty. Throws if the two entries differ. */
export function confirmedPassword({ first, again }: NewPassword): string {
  if (first && !again) throw "Enter the password again to confirm it."
  if (first !== again) throw "The passwords don’t match."
  return first
}

/** Returns the password. Throws if the two entries differ or are empty. */
export function requiredPassword(password: NewPassword): string {
  const written = confirmedPassword(password)
  if (!written) throw "Enter a new password."
  return written
}
