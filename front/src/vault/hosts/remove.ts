import { ask } from "../../ui/questions"
import { counted, firstOf } from "../../ui/text"
import { deleteFolder } from "./folders"
import { addressOf } from "./search"
import { deleteHosts } from "./saveHosts"
import { type Folder, type Host, useHosts } from "./store"
import { setPanel, useHostsView } from "./view"

export const hostsThat = (test: (host: Host) => boolean) =>
  [...useHosts.getState().hosts.values()].filter(test)
export const namesOf = (hosts: Host[]) => firstOf(hosts.map(({ name }) => name))

/** Closes the panel of a deleted host or folder. */
const close = (id: string) => {
  if (useHostsView.getState().editing?.id === id) setPanel(null)
}

export async function removeHosts(hosts: Host[]) {
  const ids = hosts.map(({ id }) => id)
  const through = hostsThat(
    ({ id, jumpHostIds }) => !ids.includes(id) && !!jumpHostIds?.some((id) => ids.includes(id)),
  )
  const [first] = hosts
  const [title, what, it] =
    hosts.length === 1
      ? [first!.name, `Its address is ${addressOf(first!)}.`, "it"]
      : [counted(hosts.length, "host"), `${namesOf(hosts)}.`, "them"]
  const lost = through.length ? ` ${namesOf(through)} can’t be reached without ${it}.` : ""
  if (!(await ask({ title: `Delete ${title}?`, text: what + lost, yes: "Delete" }))) return
  await deleteHosts(ids)
  ids.forEach(close)
}

export async function removeFolder({ id, name }: Folder) {
  const inside = hostsThat(({ folderId }) => folderId === id)
  const text = inside.length ? `${counted(inside.length, "host")} in it will move up one level.` : undefined
  if (!(await ask({ title: `Delete folder ${name}?`, text, yes: "Delete" }))) return
  await deleteFolder(id)
  close(id)
}
