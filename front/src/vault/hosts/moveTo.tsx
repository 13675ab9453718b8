import { useState } from "react"

import { Field } from "../../ui/Form"
import { askToSave } from "../../ui/questions"
import { counted, plain } from "../../ui/text"
import { FolderSelect } from "./FolderSelect"
import { moveInto, saveFolder } from "./folders"
import { type Line, nameOf } from "./tree"

/** Asks for the folder that hosts and folders go into. */
export function moveTo(lines: readonly Line[]) {
  const [first] = lines
  if (!first) return
  let folderId = first.kind === "host" ? first.host.folderId : first.folder.parentId
  let newName = ""
  const Target = () => {
    const [value, setValue] = useState(folderId)
    const change = (id: string | null) => setValue((folderId = id))
    return (
      <>
        <Field label="Folder">
          <FolderSelect value={value} change={change} />
        </Field>
        <Field label="New folder">
          <input placeholder="None" onChange={(event) => (newName = event.target.value.trim())} />
        </Field>
      </>
    )
  }
  const isHosts = lines.every(({ kind }) => kind === "host")
  const name = lines.length > 1 ? counted(lines.length, isHosts ? "host" : "item") : plain(nameOf(first))
  const save = async () => moveInto(newName ? await saveFolder(null, newName, folderId) : folderId, lines)
  askToSave({ title: `Move ${name}`, fields: <Target />, save, yes: "Move" })
}
