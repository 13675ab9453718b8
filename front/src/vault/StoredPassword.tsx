import { Group } from "../ui/Form"

interface StoredPasswordProps {
  /** Undefined keeps the stored password, and null deletes it. */
  value: string | null | undefined
  /** What the field shows for the stored password; empty if there is none. */
  stored: string
  change: (value: string | null | undefined) => void
}

/** The password field of an entry that may already have a password in the vault. */
export const StoredPassword = ({ value, stored, change }: StoredPasswordProps) => (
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
        <button type="button" onClick={() => change(null)}>
          Remove password
        </button>
      </div>
    )}
  </Group>
)
