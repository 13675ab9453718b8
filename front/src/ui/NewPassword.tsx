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
        {...(autoFocus && { autoFocus })}
      />
      <Secret label="Once more" value={value.again} change={(again) => change({ ...value, again })} />
    </>
  )
}

/** The password, if it was written in the same way twice. */
export function sure({ first, again }: NewPassword): string {
  if (first !== again) throw "The two passwords differ."
  return first
}
