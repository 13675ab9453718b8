import { useState } from "react"

import { ConfirmButton } from "../../ui/ConfirmButton"
import { Field, Form } from "../../ui/Form"
import { Panel } from "../../ui/Panel"
import { useAction } from "../../ui/useAction"
import { FolderSelect } from "./FolderSelect"
import { deleteFolder, saveFolder, useHosts } from "./store"

export function FolderEditor({ id, close }: { id: string | null; close: () => void }) {
  const folder = useHosts(({ folders }) => (id ? folders.get(id) : undefined))
  const [name, setName] = useState(folder?.name ?? "")
  const [parentId, setParentId] = useState(folder?.parentId ?? null)
  const remove = useAction(async () => {
    await deleteFolder(id!)
    close()
  })

  const save = async () => {
    if (!name.trim()) throw "A folder needs a name."
    await saveFolder(id, name.trim(), parentId)
    close()
  }

  return (
    <Panel title={folder ? folder.name : "New folder"} close={close}>
      <Form
        submit="Save"
        onSubmit={save}
        actions={
          folder && <ConfirmButton label="Delete" question="Delete, and keep its hosts" act={remove.run} />
        }
      >
        <Field label="Name">
          <input autoFocus value={name} onChange={(event) => setName(event.target.value)} />
        </Field>
        <Field label="In">
          <FolderSelect value={parentId} change={setParentId} except={id} />
        </Field>
        {remove.error && <p role="alert">{remove.error}</p>}
      </Form>
    </Panel>
  )
}
