import { useEffect, useState } from "react"

import type { FileEntry } from "../../backend"
import { shortMoment, sizeText } from "../../ui/text"
import { titleIfCut } from "../../ui/titleIfCut"
import { plainName } from "../../ui/paths"
import { FileName } from "./FileName"
import type { FileList } from "./fileList"
import { NameField } from "./NameField"
import type { Column } from "./order"

const columns: [Column, string][] = [
  ["name", "Name"],
  ["size", "Size"],
  ["modified", "Modified"],
  ["owner", "Owner"],
  ["permissions", "Permissions"],
]

/** The column headers. A click sorts by a column, another one reverses the order. */
export function Heads({ folder }: { folder: FileList }) {
  const { order, choice } = folder.use()
  return (
    <div className="heads" role="group" aria-label="Sort by">
      {columns.map(([column, title]) => (
        <span
          key={column}
          className={column}
          role="button"
          aria-pressed={order.by === column}
          onMouseDown={() => folder.sortBy(column)}
        >
          {title}
          {order.by === column && (column !== "name" || order.down) && (order.down ? " ↓" : " ↑")}
          {column === "name" && choice.all.size > 0 && <b>{choice.all.size} selected</b>}
        </span>
      ))}
    </div>
  )
}

/** The target of a link, shown after its name. It's only read for the selected entry, as a folder may have
 *  thousands. */
function LinkTarget({ folder, entry }: { folder: FileList; entry: FileEntry }) {
  const isSelected = folder.use(({ choice }) => choice.at === entry.name)
  const [target, setTarget] = useState("")
  useEffect(() => {
    if (isSelected) folder.files.readLink(entry.path).then(setTarget, () => setTarget(""))
  }, [isSelected, entry])
  return <span className="target"> → {isSelected && plainName(target, 1000)}</span>
}

interface CellsProps {
  folder: FileList
  entry: FileEntry
  /** Set while this entry is being renamed or created. */
  naming: FileEntry | null
}

export function Cells({ folder, entry, naming }: CellsProps) {
  const { isDir, size, modified, owner, uid, permissions } = entry
  return (
    <>
      {naming ? (
        <NameField entry={naming} done={(name) => folder.name(name)} />
      ) : (
        <span className="name" onMouseEnter={titleIfCut}>
          <FileName entry={entry} />
          {entry.isLink && <LinkTarget folder={folder} entry={entry} />}
        </span>
      )}
      <span className="size">{!isDir && size !== undefined && sizeText(size)}</span>
      <span className="modified">{modified !== undefined && shortMoment(modified * 1000)}</span>
      <span className="owner">{plainName(owner ?? String(uid ?? ""))}</span>
      <span className="permissions mono">{permissions}</span>
    </>
  )
}
