import { create } from "zustand"

import { plain } from "../../ui/text"

interface Waiting {
  agentName: string
  /** Whether the agent was told that the terminal didn't open in time. */
  isOver?: boolean
}

/** The agents that panes connect for, by pane. */
const useAgentOf = create<Record<string, Waiting>>(() => ({}))

/** Names an agent in all questions of a connecting pane, until the returned function is called. */
export function connectsFor(pane: string, agent: Waiting) {
  useAgentOf.setState({ [pane]: agent })
  return () => useAgentOf.setState(({ [pane]: _over, ...others }) => others, true)
}

/** Shows which agent needs the terminal that the user is signing in to. */
export function ForAgent({ pane }: { pane: string }) {
  const agent = useAgentOf((all) => all[pane])
  if (!agent) return null
  return (
    <p>
      The AI agent <b>{plain(agent.agentName, 60)}</b>{" "}
      {agent.isOver ? "no longer waits for" : "wants to open"} this terminal.
    </p>
  )
}
