import { ask } from "../ui/questions"
import { plain } from "../ui/text"
import { useAction } from "../ui/useAction"
import { type Unreadable, deleteEntry } from "./entries"
import { deleteFolder } from "./hosts/folders"
import { loadHosts, useHosts } from "./hosts/store"
import { loadKeys } from "./keys/store"

const names = {
  host: "host",
  folder: "folder",
  keys: "key",
  identity: "identity",
  fingerprint: "host key",
} satisfies Record<Unreadable["kind"], string>

/** "unreadable host key" */
export const nameOfUnreadable = ({ kind }: Unreadable) => `unreadable ${names[kind]}`

const mostUnreadableShown = 5

interface UnreadableEntriesProps {
  entries: readonly Unreadable[]
  /** Called when one has been deleted. */
  deleted?: () => unknown
}

/** Entries that can't be opened, with a button that deletes them. */
export function UnreadableEntries({ entries, deleted }: UnreadableEntriesProps) {
  const { run, error } = useAction()
  if (!entries.length) return null
  const remove = async (entry: Unreadable) => {
    const { kind, id } = entry
    const text = "vostel can’t open it. You can get it back only from a backup."
    if (!(await ask({ title: `Delete ${nameOfUnreadable(entry)}?`, text, yes: "Delete" }))) return
    const { userId } = useHosts.getState()
    await (kind === "folder" ? deleteFolder(id) : deleteEntry(kind, userId, id))
    await Promise.all([loadHosts(userId), loadKeys(userId), deleted?.()])
  }
  return (
    <div role="alert">
      {entries.slice(0, mostUnreadableShown).map((entry) => (
        <div key={entry.id} className="line">
          <span title={plain(entry.reason)}>
            <b>Unreadable {names[entry.kind]}</b> {plain(entry.reason)}
          </span>
          <button
            type="button"
            aria-label={`Delete ${nameOfUnreadable(entry)}`}
            onClick={() => run(() => remove(entry))}
          >
            Delete
          </button>
        </div>
      ))}
      {entries.length > mostUnreadableShown && (
        <p>{entries.length - mostUnreadableShown} more can’t be opened.</p>
      )}
      {error && <p>{error}</p>}
    </div>
  )
}
