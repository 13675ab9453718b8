import { useState } from "react"

import { Field } from "../../ui/Form"
import { askToSave } from "../../ui/questions"
import { counted, plain } from "../../ui/text"
import { FolderSelect } from "./FolderSelect"
import { moveInto, saveFolder } from "./folders"
import { useHosts } from "./store"
import { type Line, folderNamed, nameOf, parentOf } from "./tree"

/** Asks for the folder that hosts and folders go into. */
export function moveTo(lines: readonly Line[]) {
  const [first] = lines
  if (!first) return
  const current = parentOf(first)
  let folderId = current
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
  /** Returns the folder for `newName`. Unless the user has chosen a folder, an existing one beside it is meant, too. */
  const named = async () => {
    const known = folderNamed(newName, folderId, useHosts.getState().folders)
    const isMeant = known && (folderId === current || known.parentId === folderId)
    return isMeant ? known.id : saveFolder(null, newName, folderId)
  }
  const save = async () => moveInto(newName ? await named() : folderId, lines)
  askToSave({ title: `Move ${name}`, fields: <Target />, save, yes: "Move" })
}
