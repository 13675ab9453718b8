import { useWorkspace, windowNow } from "./workspace"

/** The tabs of this window that were shown, the last one at the end. */
let shown: string[] = []
useWorkspace.subscribe(() => {
  const { tabIds, activeTabId } = windowNow()
  shown = shown.filter((id) => id !== activeTabId && tabIds.includes(id))
  if (activeTabId) shown.push(activeTabId)
})

/** Returns the tab that the window shows when this one is gone: the one that was used before, except for `going`, which
 *  are about to close too. */
export function heirOf(id: string, going: ReadonlySet<string> = new Set()) {
  const { tabIds, activeTabId } = windowNow()
  if (activeTabId !== id) return activeTabId
  const at = tabIds.indexOf(id)
  const stays = (other: string) => other !== id && !going.has(other)
  return shown.findLast(stays) ?? tabIds.slice(at).find(stays) ?? tabIds.slice(0, at).findLast(stays) ?? null
}
