import { useEffect, useState } from "react"

import { call } from "../../backend"
import { Choice, Field } from "../../ui/Form"
import { Panel } from "../../ui/Panel"
import { useAction } from "../../ui/useAction"
import { removeIdentity } from "./remove"
import { type IdentityPayload, saveIdentity, useKeys } from "./store"

/** A user name with a password or a key, for hosts that are signed in to in the same way. */
export function IdentityEditor({ id, close }: { id: string | null; close: () => void }) {
  const identity = useKeys(({ identities }) => (id ? identities.get(id) : undefined))
  const keys = useKeys(({ keys }) => keys)
  const { label = "", username = "" } = identity ?? {}
  const [draft, setDraft] = useState<IdentityPayload>({ label, username })
  const set = (change: Partial<IdentityPayload>) => setDraft((draft) => ({ ...draft, ...change }))

  const rest = useAction()
  useEffect(() => {
    if (!id) return
    rest.run(async () => {
      const { sshKeyId, notes } = await call("vm_get_entry_data", { entryId: id, includeSensitive: false })
      set({ sshKeyId: sshKeyId ?? null, notes: notes ?? "" })
    })
  }, [id])

  const save = async () => {
    if (!draft.username.trim()) throw "An identity needs a user name."
    await saveIdentity(id, { ...draft, label: draft.label.trim() || draft.username })
    close()
  }
  return (
    <Panel
      title={identity?.label ?? "New identity"}
      close={close}
      main={{ label: "Save", act: save }}
      danger={identity && { label: "Delete", act: () => removeIdentity(identity, close) }}
    >
      <Field label="User">
        <input
          autoFocus={!identity}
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
      <Choice
        label="Key"
        value={draft.sshKeyId ?? ""}
        options={[
          ["", "None"],
          ...[...keys.values()].map((key): [string, string] => [key.entryId, key.label]),
        ]}
        choose={(sshKeyId) => set({ sshKeyId: sshKeyId || null })}
      />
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
      {rest.error && <p role="alert">{rest.error}</p>}
    </Panel>
  )
}
