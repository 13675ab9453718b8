import type { FileEntry } from "../../backend"
import { counted } from "../../ui/text"
import { plainName } from "../../ui/paths"

/** The host or computer that files are on, and the user who accesses them. */
export interface Owner {
  /** The host's name; null for this computer. */
  host: string | null
  user: string
  isRoot: boolean
}

interface AffectedFilesProps {
  /** The verb that begins the sentence, as in "Deletes". */
  does: string
  /** Whether the contents of folders are affected too. */
  withContents?: boolean
  entries: readonly FileEntry[]
  owner: Owner
}

/** More would push the buttons out of a small pane. */
const mostFilesListed = 6

const things = (entries: readonly FileEntry[]) => {
  const folders = entries.filter(({ isDir }) => isDir).length
  const files = entries.length - folders
  const count = (count: number, one: string) => (count === 1 ? `one ${one}` : counted(count, one))
  return [folders && count(folders, "folder"), files && count(files, "file")].filter(Boolean).join(" and ")
}

/** Shows which files an action affects, on which host, and as which user. */
export function AffectedFiles({
  does,
  withContents = false,
  entries,
  owner: { host, user, isRoot },
}: AffectedFilesProps) {
  return (
    <div className="affected-files">
      {does} {things(entries)} on {host ?? "this computer"}
      {host && (
        <>
          , <b className={isRoot ? "root" : ""}>as {isRoot ? "root" : user}</b>
        </>
      )}
      :{" "}
      {entries.length === 1 ? (
        <Path entry={entries[0]!} withContents={withContents} />
      ) : (
        <ul>
          {entries.slice(0, mostFilesListed).map((entry) => (
            <li key={entry.path}>
              <Path entry={entry} withContents={withContents} />
            </li>
          ))}
          {entries.length > mostFilesListed && (
            <li className="quiet">and {entries.length - mostFilesListed} more</li>
          )}
        </ul>
      )}
    </div>
  )
}

const Path = ({ entry: { path, isDir }, withContents }: { entry: FileEntry; withContents: boolean }) => (
  <>
    <code>{plainName(path, 1000)}</code>
    {isDir && withContents && <small> and everything in it</small>}
  </>
)
