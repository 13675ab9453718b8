import { changeTab, useWorkspace } from "../../workspace/workspace"
import { addressOf } from "./search"
import { type Host, useHosts } from "./store"
import { group, pathNameOf } from "./tree"

/** The hosts with each name, by the map of all hosts, which is a new one after each change. Lists name thousands. */
const byNames = new WeakMap<ReadonlyMap<string, Host>, ReadonlyMap<string, Host[]>>()

function hostsNamed(name: string, hosts: ReadonlyMap<string, Host>) {
  if (!byNames.has(hosts))
    byNames.set(
      hosts,
      group(hosts.values(), (host) => host.name),
    )
  return byNames.get(hosts)!.get(name)!
}

/** Names a host on its own. If others have the same name, its folder tells them apart, or that folder's path, or else the
 *  host's address. */
export function distinctName(id: string | null, { hosts, folders } = useHosts.getState()) {
  const host = hosts.get(id ?? "")
  if (!host) return undefined
  const others = hostsNamed(host.name, hosts).filter((other) => other !== host)
  if (!others.length) return host.name
  const folderOf = ({ folderId }: Host) => folders.get(folderId ?? "")?.name
  const wholePathOf = ({ folderId }: Host) => pathNameOf(folderId, folders)
  const isClear = (part: typeof folderOf) => part(host) && !others.some((other) => part(other) === part(host))
  const part = [folderOf, wholePathOf].find(isClear) ?? addressOf
  return `${host.name} (${part(host)})`
}

/** Gives tabs the new names of their hosts, except those of editors, which have their file's. Returns a function that
 *  stops it. */
export const followNames = () =>
  useHosts.subscribe((now, before) => {
    if (now.hosts === before.hosts && now.folders === before.folders) return
    for (const { id, type, hostId, title } of Object.values(useWorkspace.getState().tabs)) {
      const name = type !== "file-editor" && distinctName(hostId, now)
      if (name && name !== title && title === distinctName(hostId, before)) changeTab(id, { title: name })
    }
  })
