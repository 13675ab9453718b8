import { create } from "zustand"

/** What stands in the panel beside the list; without an id, something new. */
export type Editing = { kind: "host" | "folder"; id: string | null } | null

/** How the list was left, for when somebody comes back to it. */
export const useHostsView = create<{
  query: string
  /** The id of the chosen host or folder. */
  chosen: string
  closed: ReadonlySet<string>
  editing: Editing
}>(() => ({ query: "", chosen: "", closed: new Set(), editing: null }))

export const edit = (editing: Editing) => useHostsView.setState({ editing })

export function toggleFolder(id: string, open?: boolean) {
  useHostsView.setState(({ closed }) => {
    const now = new Set(closed)
    if (open ?? closed.has(id)) now.delete(id)
    else now.add(id)
    return { closed: now }
  })
}
