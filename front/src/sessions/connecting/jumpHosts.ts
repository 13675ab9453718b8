import type { Host } from "../../vault/hosts/store"

/** The ids of the jump hosts that lead to a host, in their order. The first one of a list may have its own. */
export function jumpHostsOf(target: string, hosts: ReadonlyMap<string, Host>): string[] {
  const way: string[] = []
  const seen = new Set<string>()
  for (let id: string | undefined = target; id && !seen.has(id);) {
    seen.add(id)
    const through: readonly string[] = hosts.get(id)?.jumpHostIds ?? []
    way.unshift(...through)
    id = through[0]
  }
  return way
}
