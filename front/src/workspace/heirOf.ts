import { useWorkspace, windowNow } from "./workspace"

/** The tabs of this window that were shown, the last one at the end. */
let shown: string[] = []
useWorkspace.subscribe(() => {
  const { tabIds, activeTabId } = windowNow()
  shown = shown.filter((id) => id !== activeTabId && tabIds.includes(id))
  if (activeTabId) shown.push(activeTabId)
})

/** Returns the tab that the window shows when this one is gone: the one that was used before. */
export function heirOf(id: string) {
  const { tabIds, activeTabId } = windowNow()
  if (activeTabId !== id) return activeTabId
  const at = tabIds.indexOf(id)
  return shown.findLast((other) => other !== id) ?? tabIds[at + 1] ?? tabIds[at - 1] ?? null
}
