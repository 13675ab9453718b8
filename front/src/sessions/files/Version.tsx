import type { FileEntry } from "../../backend"
import { moment, sizeText } from "../../ui/text"
import "./Version.css"

export type Facts = Pick<FileEntry, "size" | "modified"> & { isDir?: boolean }

interface VersionProps {
  where: string
  file: Facts | undefined
  /** The other file, for comparison. */
  other: Facts | undefined
}

/** One of two files with the same name. */
export const Version = ({ where, file: { size, modified, isDir } = {}, other }: VersionProps) => (
  <p className="version">
    <small>{where}</small>
    <b>{isDir ? "Folder" : size !== undefined && sizeText(size)}</b>
    <span>
      {modified && moment(modified * 1000)}{" "}
      {(modified ?? 0) > (other?.modified ?? Infinity) && <span className="quiet">newer</span>}
    </span>
  </p>
)
