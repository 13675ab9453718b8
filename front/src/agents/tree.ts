import { type AgentsTree, type HostLabel, call } from "../backend"
import { oneAtATime } from "../ui/oneAtATime"
import { type Folder, type Host, useHosts } from "../vault/hosts/store"
import { useKeys } from "../vault/keys/store"

type UserOf = (identityId: string | undefined) => string | undefined

export function labelOf({ name, host, port, username, identityId }: Host, userOf: UserOf): HostLabel {
  const user = username || userOf(identityId)
  return { name, hostname: host, port, ...(user && { username: user }) }
}

export const userOfIdentity: UserOf = (id) => useKeys.getState().identities.get(id ?? "")?.username

/** The hosts and folders, as the rules for agents need them. */
export function treeOf(
  hosts: Iterable<Host>,
  folders: Iterable<Folder>,
  userOf: UserOf = userOfIdentity,
): AgentsTree {
  const tree: AgentsTree = { hosts: {}, folders: {} }
  for (const host of hosts)
    tree.hosts[host.id] = {
      ...(host.folderId && { folderId: host.folderId }),
      label: labelOf(host, userOf),
    }
  for (const { id, name, parentId } of folders) tree.folders[id] = { name, ...(parentId && { parentId }) }
  return tree
}

/** Tells the back end of hosts and folders, now and whenever they have changed. `told` is called after the first time,
 *  also if that has failed. */
export function followHosts(told: () => unknown) {
  let last = ""
  let first = true
  let ended = false
  const tell = oneAtATime(async () => {
    const { hosts, folders, loading } = useHosts.getState()
    if (ended || loading) return
    const tree = treeOf(hosts.values(), folders.values())
    const text = JSON.stringify(tree)
    if (text !== last)
      last = await send(tree).then(
        () => text,
        () => "", // agents_get_state refuses for the same reason, and the page says it
      )
    if (first && !ended) told()
    first = false
  })
  const stops = [useHosts.subscribe(tell), useKeys.subscribe(tell)]
  tell()
  return () => {
    ended = true
    stops.forEach((stop) => stop())
  }
}

async function send(tree: AgentsTree) {
  await call("agents_set_team_policy", { teams: [] }) // a vault of this computer has none
  await call("agents_set_tree", { tree })
  const labels = Object.entries(tree.hosts).map(([id, { label }]) => [id, label] as const)
  await call("agents_update_labels", { labels: Object.fromEntries(labels) })
}
