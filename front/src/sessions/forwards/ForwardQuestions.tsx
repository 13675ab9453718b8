import { Questions } from "../../ui/questions"
import { useHome } from "../../vault/goHome"
import { useWorkspace, windowIn } from "../../workspace/workspace"
import { place } from "./store"

/** What the connections of forwards ask: over their page, or in the corner of whatever else is shown. */
export function ForwardQuestions() {
  const isPage = useHome(({ page }) => page === "forwards")
  const isHome = useWorkspace((state) => !windowIn(state).activeTabId)
  return <Questions place={place} here={isPage && isHome} />
}
