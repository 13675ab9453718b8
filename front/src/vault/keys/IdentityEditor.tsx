import { useEffect, useState } from "react"

import { call } from "../../backend"
import { ConfirmButton } from "../../ui/ConfirmButton"
import { Field, Form } from "../../ui/Form"
import { Panel } from "../../ui/Panel"
import { useAction } from "../../ui/useAction"
import { type IdentityPayload, deleteIdentity, saveIdentity, useKeys } from "./store"

/** A user name with a password or a key, for hosts that are signed in to in the same way. */
export function IdentityEditor({ id, close }: { id: string | null; close: () => void }) {
  const identity = useKeys(({ identities }) => (id ? identities.get(id) : undefined))
  const keys = useKeys(({ keys }) => keys)
  const { label = "", username = "" } = identity ?? {}
  const [draft, setDraft] = useState<IdentityPayload>({ label, username })
  const set = (change: Partial<IdentityPayload>) => setDraft((draft) => ({ ...draft, ...change }))

  const rest = useAction(async () => {
    const { sshKeyId, notes } = await call("vm_get_entry_data", { entryId: id!, includeSensitive: false })
    set({ sshKeyId: sshKeyId ?? null, notes: notes ?? "" })
  })
  useEffect(() => void (id && rest.run()), [id])

  const remove = useAction(async () => {
    await deleteIdentity(id!)
    close()
  })

  const save = async () => {
    if (!draft.username.trim()) throw "An identity needs a user name."
    await saveIdentity(id, { ...draft, label: draft.label.trim() || draft.username })
    close()
  }

  return (
    <Panel title={identity ? identity.label : "New identity"} close={close}>
      <Form
        submit="Save"
        onSubmit={save}
        actions={identity && <ConfirmButton label="Delete" question="Delete for good" act={remove.run} />}
      >
        <Field label="User">
          <input
            autoFocus
            spellCheck={false}
            value={draft.username}
            onChange={(event) => set({ username: event.target.value })}
          />
        </Field>
        <Field label="Password">
          <input
            type="password"
            placeholder={identity ? "As it is" : ""}
            value={draft.password ?? ""}
            onChange={(event) => set({ password: event.target.value || undefined })}
          />
        </Field>
        <Field label="Key">
          <select
            value={draft.sshKeyId ?? ""}
            onChange={(event) => set({ sshKeyId: event.target.value || null })}
          >
            <option value="">None</option>
            {[...keys.values()].map((key) => (
              <option key={key.entryId} value={key.entryId}>
                {key.label}
              </option>
            ))}
          </select>
        </Field>
        <Field label="Label">
          <input
            placeholder={draft.username}
            value={draft.label}
            onChange={(event) => set({ label: event.target.value })}
          />
        </Field>
        <Field label="Notes">
          <textarea
            rows={3}
            value={draft.notes ?? ""}
            onChange={(event) => set({ notes: event.target.value })}
          />
        </Field>
        {(rest.error || remove.error) && <p role="alert">{rest.error || remove.error}</p>}
      </Form>
    </Panel>
  )
}
