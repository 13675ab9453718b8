import { useContext } from "react"

import { Group } from "../ui/Form"
import { PanelInputContext } from "../ui/pagePanel"

interface StoredPasswordProps {
  /** Undefined keeps the stored password, and null deletes it. */
  value: string | null | undefined
  /** What the field shows for the stored password; empty if there is none. */
  stored: string
  change: (value: string | null | undefined) => void
}

/** The password field of an entry that may already have a password in the vault. */
export function StoredPassword({ value, stored, change }: StoredPasswordProps) {
  const input = useContext(PanelInputContext)!
  const remove = () => {
    input.change()
    change(null)
  }
  return (
    <Group label="Password">
      <input
        type="password"
        aria-label="Password"
        placeholder={value === null ? "" : stored}
        value={value ?? ""}
        onChange={(event) => change(event.target.value || undefined)}
      />
      {stored && value !== null && (
        <div className="buttons">
          <button type="button" onClick={remove}>
            Remove password
          </button>
        </div>
      )}
    </Group>
  )
}
