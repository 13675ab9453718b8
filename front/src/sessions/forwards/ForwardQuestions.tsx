import { Questions } from "../../ui/questions"
import { useHome } from "../../vault/home"
import { useWorkspace, windowIn } from "../../workspace/workspace"
import { place } from "./store"

/** Shows the questions of forwards' connections: on the page of port forwards, or in a corner of any other page. */
export function ForwardQuestions() {
  const isPage = useHome(({ page }) => page === "forwards")
  const isHome = useWorkspace((state) => !windowIn(state).activeTabId)
  return <Questions place={place} takesFocus={isPage && isHome} />
}
