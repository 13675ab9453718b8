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

/** Returns the hosts and folders in the form that the back end needs for checking agents' rules. */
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
