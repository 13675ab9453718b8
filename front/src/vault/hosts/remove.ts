import { ask } from "../../ui/questions"
import { counted, firstOf } from "../../ui/text"
import { deleteFolder } from "./folders"
import { addressOf } from "./search"
import { type Folder, type Host, deleteHost, useHosts } from "./store"
import { edit, useHostsView } from "./view"

export const hostsThat = (test: (host: Host) => boolean) =>
  [...useHosts.getState().hosts.values()].filter(test)
export const namesOf = (hosts: Host[]) => firstOf(hosts.map(({ name }) => name))

/** Closes the panel of a deleted host or folder. */
const close = (id: string) => {
  if (useHostsView.getState().editing?.id === id) edit(null)
}

export async function removeHost(host: Host) {
  const { id, name } = host
  const through = hostsThat(({ jumpHostIds }) => jumpHostIds?.includes(id) ?? false)
  const lost = through.length ? ` ${namesOf(through)} can’t be reached without it.` : ""
  const text = `Its address is ${addressOf(host)}.${lost}`
  if (!(await ask({ title: `Delete ${name}?`, text, yes: "Delete" }))) return
  await deleteHost(id)
  close(id)
}

export async function removeFolder({ id, name }: Folder) {
  const inside = hostsThat(({ folderId }) => folderId === id)
  const text = inside.length ? `${counted(inside.length, "host")} in it will move up one level.` : undefined
  if (!(await ask({ title: `Delete folder ${name}?`, text, yes: "Delete" }))) return
  await deleteFolder(id)
  close(id)
}
