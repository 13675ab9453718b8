import { useEffect, useState } from "react"

import { type NewKey, makeKey } from "../keys/newKey"
import { ConfirmButton } from "../../ui/ConfirmButton"
import { Field, Form, Group } from "../../ui/Form"
import { Panel } from "../../ui/Panel"
import { useAction } from "../../ui/useAction"
import { showTerminal } from "../../window/store"
import { FolderSelect } from "./FolderSelect"
import { JumpHosts } from "./JumpHosts"
import { SignInFields, signInWithKey } from "./SignInFields"
import { parseAddress } from "./address"
import { type HostDraft, deleteHost, readHost, saveHost, useHosts } from "./store"
import { useHostsView } from "./view"

const blank: HostDraft = {
  name: "",
  host: "",
  port: 22,
  username: "root",
  authType: "password",
  jumpHostIds: [],
  tags: [],
  folderId: null,
}

export function HostEditor({ id, close }: { id: string | null; close: () => void }) {
  const host = useHosts(({ hosts }) => (id ? hosts.get(id) : undefined))
  const [draft, setDraft] = useState<HostDraft>({ ...blank, ...host })
  const [newKey, setNewKey] = useState<NewKey | null>(null)
  const set = (change: Partial<HostDraft>) => setDraft((draft) => ({ ...draft, ...change }))

  const notes = useAction(async () => set({ notes: (await readHost(id!)).notes ?? "" }))
  useEffect(() => void (id && notes.run()), [id])

  const remove = useAction(async () => {
    await deleteHost(id!)
    close()
  })

  const save = async () => {
    const address = parseAddress(draft.host)
    if (!address.host) throw "A host needs an address."
    let whole = { ...draft, ...address, name: draft.name.trim() || address.host }
    if (newKey) {
      whole = { ...whole, ...signInWithKey(await makeKey(newKey)) }
      set(whole)
      setNewKey(null)
    }
    if (whole.authType === "publicKey" && !whole.sshKeyId) throw "Choose a key to sign in with."
    if (whole.authType === "identity" && !whole.identityId) throw "Choose an identity to sign in with."
    const saved = await saveHost(id, whole)
    useHostsView.setState({ chosen: saved })
    close()
    return saved
  }
  const connect = async () => showTerminal(await save())

  return (
    <Panel title={host ? host.name : "New host"} close={close}>
      <Form
        submit={host ? "Save" : "Save and connect"}
        onSubmit={host ? save : connect}
        actions={
          host ? (
            <ConfirmButton label="Delete" question="Delete for good" act={remove.run} />
          ) : (
            <SaveOnly save={save} />
          )
        }
      >
        <Field label="Address">
          <input
            autoFocus
            spellCheck={false}
            placeholder="user@host:port"
            value={draft.host}
            onChange={(event) => set({ host: event.target.value })}
            onBlur={() => set(parseAddress(draft.host))}
          />
        </Field>
        <Group label="User">
          <div className="side-by-side">
            <input
              spellCheck={false}
              aria-label="User"
              value={draft.username}
              onChange={(event) => set({ username: event.target.value })}
            />
            <input
              type="number"
              min={1}
              max={65535}
              required
              aria-label="Port"
              value={draft.port || ""}
              onChange={(event) => set({ port: event.target.valueAsNumber })}
            />
          </div>
        </Group>
        <SignInFields
          value={draft}
          change={set}
          newKey={newKey}
          changeKey={setNewKey}
          stored={host?.passwordLength}
        />
        <Field label="Name">
          <input
            placeholder={parseAddress(draft.host).host || "As the address"}
            value={draft.name}
            onChange={(event) => set({ name: event.target.value })}
          />
        </Field>
        <Field label="Folder">
          <FolderSelect value={draft.folderId} change={(folderId) => set({ folderId })} />
        </Field>
        <Group label="Through">
          <JumpHosts value={draft.jumpHostIds} change={(jumpHostIds) => set({ jumpHostIds })} target={id} />
        </Group>
        <Field label="Tags">
          <input
            value={draft.tags.join(" ")}
            onChange={(event) => set({ tags: event.target.value.split(" ") })}
            onBlur={() => set({ tags: draft.tags.filter(Boolean) })}
          />
        </Field>
        <Field label="Notes">
          <textarea
            rows={3}
            value={draft.notes ?? ""}
            onChange={(event) => set({ notes: event.target.value })}
          />
        </Field>
        {(notes.error || remove.error) && <p role="alert">{notes.error || remove.error}</p>}
      </Form>
    </Panel>
  )
}

function SaveOnly({ save }: { save: () => Promise<unknown> }) {
  const { run, error } = useAction(save)
  return (
    <>
      <button type="button" onClick={() => run()}>
        Save
      </button>
      {error && <p role="alert">{error}</p>}
    </>
  )
}
