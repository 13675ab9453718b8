import { call } from "../../backend"
import { Choice, Field, NameOf, Notes, notYetInvalid } from "../../ui/Form"
import { Panel } from "../../ui/Panel"
import { useDraft } from "../../ui/useDraft"
import { StoredPassword } from "../StoredPassword"
import { removeIdentity } from "./remove"
import { type IdentityPayload, labels, saveIdentity, useKeys } from "./store"

/** A user name with a password or a key, shared by several hosts. */
export function IdentityEditor({ id, close }: { id: string | null; close: () => void }) {
  const identity = useKeys(({ identities }) => (id ? identities.get(id) : undefined))
  const keys = useKeys(({ keys }) => keys)
  const { label = "", username = "" } = identity ?? {}
  const begin: IdentityPayload = { label, username }
  const read = async (entryId: string) => {
    const { sshKeyId, notes } = await call("vm_get_entry_data", { entryId, includeSensitive: false })
    return { sshKeyId: sshKeyId ?? null, notes: notes ?? "" }
  }
  const { draft, change: set, error } = useDraft(begin, id ? () => read(id) : undefined)

  const save = async () => {
    await saveIdentity(id, { ...draft, label: draft.label.trim() || draft.username })
    close()
  }
  const name = (
    <NameOf aside value={draft.label} change={(label) => set({ label })} placeholder={draft.username} />
  )
  return (
    <Panel
      edits
      title={identity?.label ?? "New identity"}
      close={close}
      main={{ label: "Save", act: save }}
      danger={identity && { label: "Delete", act: () => removeIdentity(identity, close) }}
    >
      {identity && name}
      <Field label="User">
        <input
          ref={(field) => field?.setCustomValidity(draft.username.trim() ? "" : "Enter a user name.")}
          {...notYetInvalid(draft.username)}
          autoFocus={!identity}
          spellCheck={false}
          value={draft.username}
          onChange={(event) => set({ username: event.target.value })}
        />
      </Field>
      <StoredPassword
        stored={identity ? "Unchanged" : ""}
        value={draft.password}
        change={(password) => set({ password })}
      />
      <Choice
        label="Key"
        value={draft.sshKeyId ?? ""}
        options={[["", "None"], ...labels(keys)]}
        choose={(sshKeyId) => set({ sshKeyId: sshKeyId || null })}
      />
      {draft.sshKeyId && !keys.has(draft.sshKeyId) && (
        <p role="alert">Its key isn’t in the vault. Choose another one.</p>
      )}
      {!identity && name}
      <Notes value={draft.notes ?? ""} change={(notes) => set({ notes })} />
      {error && <p role="alert">{error}</p>}
    </Panel>
  )
}
