import { ask } from "../../ui/questions"
import { counted, plain } from "../../ui/text"
import { type Folder, type Host, deleteFolder, deleteHost, useHosts } from "./store"
import { edit, useHostsView } from "./view"

/** What is gone has no panel any more. */
const close = (id: string) => {
  if (useHostsView.getState().editing?.id === id) edit(null)
}

export async function removeHost({ id, name }: Host) {
  const through = [...useHosts.getState().hosts.values()].filter((host) => host.jumpHostIds?.includes(id))
  const text = through.length ? `${names(through)} can’t be reached without it.` : undefined
  if (!(await ask({ title: `Delete ${name}?`, text, yes: "Delete" }))) return
  await deleteHost(id)
  close(id)
}

export async function removeFolder({ id, name }: Folder) {
  const inside = [...useHosts.getState().hosts.values()].filter((host) => host.folderId === id)
  const text = inside.length ? `${counted(inside.length, "host")} in it will stand where it was.` : undefined
  if (!(await ask({ title: `Delete the folder ${name}?`, text, yes: "Delete" }))) return
  await deleteFolder(id)
  close(id)
}

const shown = 6

/** "db-1, db-2 and 4 more" */
export function names(hosts: Host[]): string {
  const first = hosts.slice(0, shown).map((host) => plain(host.name))
  const rest = hosts.length - first.length
  return first.join(", ") + (rest ? ` and ${rest} more` : "")
}
