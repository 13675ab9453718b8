import { Questions } from "../../ui/questions"
import { useHome } from "../../window/goHome"
import { useWorkspace, windowIn } from "../../window/workspace"
import { place } from "./store"

/** What the connections of forwards ask: over their page, or in the corner of whatever else is shown. */
export function ForwardQuestions() {
  const isPage = useHome(({ page }) => page === "forwards")
  const isHome = useWorkspace((state) => !windowIn(state).activeTabId)
  return <Questions place={place} here={isPage && isHome} />
}
