import { type Doubt, ask, decline } from "../ui/questions"
import { useWorkspace } from "./workspace"

/** Asks before an action on panes that can't be undone. The question closes if one of them does, for example with its
 *  window. This counts as declined. */
export function askAbout(panes: readonly string[], doubt: Doubt): Promise<boolean> {
  const stop = useWorkspace.subscribe(({ tabs }) => {
    if (panes.some((id) => !tabs[id])) decline(doubt.title)
  })
  return ask(doubt).finally(stop)
}
