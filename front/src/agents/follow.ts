import { call, on } from "../backend"
import { oneAtATime } from "../ui/oneAtATime"
import { showApprovals } from "./Approvals"
import { followErrands } from "./errands"
import { forgetAgents, useAgents } from "./store"
import { followHosts } from "./tree"

/** In milliseconds. However much agents do, the page has time for its user. */
const pause = 250

/** Keeps up with agents, and answers what the back end asks for them, until the function that it gives is called. */
export function followAgents() {
  let ended = false
  const refresh = oneAtATime(async () => {
    if (ended) return
    const news = await call("agents_get_state").then(
      (state) => ({ state, error: "" }),
      (reason) => ({ error: String(reason) }),
    )
    if (ended) return
    useAgents.setState(news)
    await new Promise((resolve) => setTimeout(resolve, pause))
  })
  const stops = [
    on("agents://changed", refresh),
    on("agents://approval-requested", refresh),
    on("agents://approval-resolved", refresh),
    followErrands(),
    // The server starts with the first question for the state. By then it should know what is shared.
    followHosts(refresh),
    showApprovals(),
  ]
  return () => {
    ended = true
    stops.forEach((stop) => stop())
    forgetAgents()
  }
}
