import { call, on } from "../backend"
import { oneAtATime } from "../ui/oneAtATime"
import { showApprovals } from "./Approvals"
import { followWindowRequests } from "./windowRequests"
import { forgetAgents, useAgents } from "./store"
import { followHosts } from "./sendHosts"

/** In milliseconds. Limits how often the page updates, however much agents do. */
const agentUpdateInterval = 250

/** Keeps the state of agents up to date and handles their requests, until the returned function is called. */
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
    await new Promise((resolve) => setTimeout(resolve, agentUpdateInterval))
  })
  const stops = [
    on("agents://changed", refresh),
    on("agents://approval-requested", refresh),
    on("agents://approval-resolved", refresh),
    followWindowRequests(),
    // The first `agents_get_state` starts the server, which must know by then what is shared.
    followHosts(refresh),
    showApprovals(),
  ]
  return () => {
    ended = true
    stops.forEach((stop) => stop())
    forgetAgents()
  }
}
