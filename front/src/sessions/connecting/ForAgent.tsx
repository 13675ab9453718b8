import { create } from "zustand"

import { plain } from "../../ui/text"

/** By pane, the agent for which it connects. */
const useAgentOf = create<Record<string, string>>(() => ({}))

/** Names an agent in all that a pane asks while it connects. Ends with the function that this returns. */
export function connectsFor(pane: string, agentName: string) {
  useAgentOf.setState({ [pane]: agentName })
  return () => useAgentOf.setState(({ [pane]: _over, ...others }) => others, true)
}

/** Says that an agent wants the terminal for which its user signs in. */
export function ForAgent({ pane }: { pane: string }) {
  const agent = useAgentOf((all) => all[pane])
  if (!agent) return null
  return (
    <p>
      The AI agent <b>{plain(agent, 60)}</b> wants to open this terminal.
    </p>
  )
}
