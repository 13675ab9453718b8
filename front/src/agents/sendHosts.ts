import { type AgentsTree, type HostLabel, call } from "../backend"
import { oneAtATime } from "../ui/oneAtATime"
import { userOn } from "../vault/hosts/signIn"
import { type Folder, type Host, useHosts } from "../vault/hosts/store"
import { wayOf } from "../vault/hosts/route"
import { useKeys } from "../vault/keys/store"

export function labelOf(host: Host): HostLabel {
  const username = userOn(host)
  const way = wayOf(host.id, useHosts.getState().hosts)
  return { name: host.name, hostname: host.host, port: host.port, way, ...(username && { username }) }
}

/** Returns the hosts and folders in the form that the back end needs for checking agents' rules. */
export function treeOf(hosts: Iterable<Host>, folders: Iterable<Folder>): AgentsTree {
  const tree: AgentsTree = { hosts: {}, folders: {} }
  for (const host of hosts)
    tree.hosts[host.id] = {
      ...(host.folderId && { folderId: host.folderId }),
      label: labelOf(host),
    }
  for (const { id, name, parentId } of folders) tree.folders[id] = { name, ...(parentId && { parentId }) }
  return tree
}

/** Sends hosts and folders to the back end, once they are loaded and whenever they have changed. Calls `sent` after the
 *  first attempt, even if that failed. */
export function followHosts(sent: () => unknown) {
  let last = ""
  let first = true
  let ended = false
  const sendChanges = oneAtATime(async () => {
    const { hosts, folders, ...state } = useHosts.getState()
    // Some hosts get their user from an identity. Without it, they would seem to have changed, which ends what agents
    // are doing there.
    const states = [state, useKeys.getState()]
    if (ended || states.some(({ loading }) => loading)) return
    const isWhole = !states.some(({ error }) => error)
    const tree = treeOf(hosts.values(), folders.values())
    const text = JSON.stringify(tree)
    if (isWhole && text !== last)
      last = await send(tree).then(
        () => text,
        () => "", // `agents_get_state` fails for the same reason, and the page shows its error
      )
    if (first && !ended) sent()
    first = false
  })
  const stops = [useHosts.subscribe(sendChanges), useKeys.subscribe(sendChanges)]
  sendChanges()
  return () => {
    ended = true
    stops.forEach((stop) => stop())
  }
}

async function send(tree: AgentsTree) {
  await call("agents_set_team_policy", { teams: [] }) // local vaults have no teams
  await call("agents_set_tree", { tree })
  const labels = Object.entries(tree.hosts).map(([id, { label }]) => [id, label] as const)
  await call("agents_update_labels", { labels: Object.fromEntries(labels) })
}
