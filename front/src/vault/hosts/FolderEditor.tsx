import { Field, NameOf } from "../../ui/Form"
import { Panel } from "../../ui/Panel"
import { useAnswer } from "../../ui/useAnswer"
import { FolderSelect } from "./FolderSelect"
import { saveFolder } from "./folders"
import { removeFolder } from "./remove"
import { useHosts } from "./store"

interface FolderEditorProps {
  id: string | null
  /** Whether something else has the focus. */
  aside?: boolean | undefined
  close: () => void
}

export function FolderEditor({ id, aside, close }: FolderEditorProps) {
  const folder = useHosts(({ folders }) => (id ? folders.get(id) : undefined))
  const [name, setName] = useAnswer("name", folder?.name ?? "")
  // Until the user chooses another one, the folder stays where it is, also if it's moved meanwhile.
  const [chosen, choose] = useAnswer<string | null | undefined>("parentId", undefined)
  const parentId = chosen === undefined ? (folder?.parentId ?? null) : chosen

  const save = async () => {
    if (!name.trim()) throw "Enter a name for the folder."
    await saveFolder(id, name.trim(), parentId)
    close()
  }
  return (
    <Panel
      edits
      title={folder?.name ?? "New folder"}
      close={close}
      main={{ label: "Save", act: save }}
      danger={folder && { label: "Delete", act: () => removeFolder(folder) }}
    >
      <NameOf value={name} change={setName} aside={aside} />
      <Field label="Parent folder">
        <FolderSelect value={parentId} change={choose} except={id} />
      </Field>
    </Panel>
  )
}
