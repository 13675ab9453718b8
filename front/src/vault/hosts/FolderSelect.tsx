import { useMemo } from "react"

import { useHosts } from "./store"
import { isInside, treeLines } from "./tree"

interface FolderSelectProps {
  value: string | null
  change: (id: string | null) => void
  /** The folder to move, which can't go into itself or into its subfolders. */
  except?: string | null
}

export function FolderSelect({ value, change, except }: FolderSelectProps) {
  const folders = useHosts(({ folders }) => folders)
  const lines = useMemo(() => treeLines([], folders, new Set()), [folders])
  return (
    <select value={value ?? ""} onChange={(event) => change(event.target.value || null)}>
      <option value="">None</option>
      {lines.map((line) => {
        if (line.kind !== "folder") return null
        const { id, name } = line.folder
        if (except && (id === except || isInside(id, except, folders))) return null
        return (
          <option key={id} value={id}>
            {"\u2003".repeat(line.depth) + name}
          </option>
        )
      })}
    </select>
  )
}
