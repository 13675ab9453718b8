import type { ForwardSpec, SessionTab } from "../../backend"
import { changeTab, useWorkspace } from "../../workspace/workspace"

/** Returns the forwards that were started from a terminal. They end with its session, and start again with the next. */
export const forwardsOf = ({ metadata }: SessionTab): ForwardSpec[] =>
  metadata.forwards ? (JSON.parse(metadata.forwards) as ForwardSpec[]) : []

export const keepForwards = (tabId: string, forwards: readonly ForwardSpec[]) =>
  changeTab(tabId, { metadata: { forwards: forwards.length ? JSON.stringify(forwards) : null } })

/** Called when the user stops forwards, so that their terminals don't start them again. */
export async function forgetForwards(ids: readonly string[]) {
  for (const tab of Object.values(useWorkspace.getState().tabs)) {
    const all = forwardsOf(tab)
    const others = all.filter(({ id }) => !ids.includes(id))
    if (others.length < all.length) await keepForwards(tab.id, others)
  }
}
