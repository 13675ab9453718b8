import { ask } from "../../ui/questions"
import { counted, firstOf } from "../../ui/text"
import { useWorkspace } from "../../workspace/workspace"
import { distinctName } from "./distinctName"
import { deleteFolder } from "./folders"
import { addressOf } from "./search"
import { deleteHosts } from "./saveHosts"
import { type Folder, type Host, useHosts } from "./store"
import { hostsPanel } from "./view"

export const hostsThat = (test: (host: Host) => boolean) =>
  [...useHosts.getState().hosts.values()].filter(test)
export const namesOf = (hosts: Host[]) => firstOf(hosts.map(({ id, name }) => distinctName(id) ?? name))

/** Closes the panel of a deleted host or folder. */
const close = (id: string) => {
  if (hostsPanel.use.getState().shown?.id === id) hostsPanel.show(null)
}

/** What is deleted together with hosts, in a sentence. */
function lostWith(hosts: Host[]) {
  const forwards = hosts.flatMap(({ portForwards = [] }) => portForwards)
  const hasPassword = hosts.some(({ passwordLength }) => passwordLength)
  const several = hosts.length > 1
  const lost = [
    hasPassword && (several ? "saved passwords" : "saved password"),
    forwards.length > 0 && (several || forwards.length > 1 ? "port forwards" : "port forward"),
  ].filter(Boolean)
  return lost.length > 0 && `${several ? "Their" : "Its"} ${lost.join(" and ")} will be deleted, too.`
}

export async function removeHosts(hosts: Host[]) {
  const ids = hosts.map(({ id }) => id)
  const through = hostsThat(
    ({ id, jumpHostIds }) => !ids.includes(id) && !!jumpHostIds?.some((id) => ids.includes(id)),
  )
  const [first] = hosts
  const [title, what, it] =
    hosts.length === 1
      ? [namesOf(hosts), `Its address is ${addressOf(first!)}.`, "it"]
      : [counted(hosts.length, "host"), `${namesOf(hosts)}.`, "them"]
  const unreachable = through.length > 0 && `${namesOf(through)} can’t be reached without ${it}.`
  const open = Object.values(useWorkspace.getState().tabs).filter(
    ({ hostId, status }) => status === "connected" && ids.includes(hostId ?? ""),
  )
  const ending =
    open.length > 0 && `${counted(open.length, "open session")} will continue, but can’t reconnect.`
  const text = [what, lostWith(hosts), unreachable, ending].filter(Boolean).join(" ")
  if (!(await ask({ title: `Delete ${title}?`, text, yes: "Delete" }))) return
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
