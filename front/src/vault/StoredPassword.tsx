import { Group } from "../ui/Form"

interface StoredPasswordProps {
  /** Undefined leaves the stored one as it is, null removes it. */
  value: string | null | undefined
  /** What stands in the field for the stored one; empty if there is none. */
  stored: string
  change: (value: string | null | undefined) => void
}

/** The password of an entry, which may have one in the vault already. */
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
