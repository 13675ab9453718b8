import { create } from "zustand"

import { plain } from "../../ui/text"

/** The names of the agents that panes connect for, by pane. */
const useAgentOf = create<Record<string, string>>(() => ({}))

/** Names an agent in all questions of a connecting pane, until the returned function is called. */
export function connectsFor(pane: string, agentName: string) {
  useAgentOf.setState({ [pane]: agentName })
  return () => useAgentOf.setState(({ [pane]: _over, ...others }) => others, true)
}

/** Shows which agent needs the terminal that the user is signing in to. */
export function ForAgent({ pane }: { pane: string }) {
  const agent = useAgentOf((all) => all[pane])
  if (!agent) return null
  return (
    <p>
      The AI agent <b>{plain(agent, 60)}</b> wants to open this terminal.
    </p>
  )
}
