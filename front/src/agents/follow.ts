import { call, on } from "../backend"
import { showApprovals } from "./Approvals"
import { followErrands } from "./errands"
import { forgetAgents, useAgents } from "./store"
import { followHosts } from "./tree"

/** In milliseconds. However much agents do, the page has time for its user. */
const pause = 250

/** Keeps up with agents, and answers what the back end asks for them, until the function that it gives is called. */
export function followAgents() {
  let wanted = false
  let asking = false
  let ended = false
  const refresh = async () => {
    wanted = true
    if (asking) return
    asking = true
    while (wanted && !ended) {
      wanted = false
      const news = await call("agents_get_state").then(
        (state) => ({ state, error: "" }),
        (reason) => ({ error: String(reason) }),
      )
      if (ended) return
      useAgents.setState(news)
      await new Promise((resolve) => setTimeout(resolve, pause))
    }
    asking = false
  }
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
