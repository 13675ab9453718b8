import { useEffect, useState } from "react"

import { type AgentTerminalInfo, call, on } from "../../backend"
import { plain } from "../../ui/text"

/** Returns the agent that is typing in a session, if there is one. */
export function useAgentIn(sessionId: string | null): AgentTerminalInfo | null {
  const [agent, setAgent] = useState<AgentTerminalInfo | null>(null)
  useEffect(() => {
    if (!sessionId) return
    let current = true
    const refresh = async () => {
      const found = await call("agents_terminal_info", { sessionId }).catch(() => null)
      if (current) setAgent(found && !found.takenOver ? found : null)
    }
    refresh()
    const stop = on("agents://changed", refresh)
    return () => {
      current = false
      stop()
      setAgent(null)
    }
  }, [sessionId])
  return agent
}

export const takeOver = ({ sessionId }: AgentTerminalInfo) => call("agents_terminal_take_over", { sessionId })

/** Shows which agent is typing. It's in a corner above the terminal, where it can't scroll away and moves no lines. */
export const AgentTyping = ({ agent }: { agent: AgentTerminalInfo }) => (
  <div className="pane-note" role="status">
    <span>
      <b>{plain(agent.agentName, 60)}</b> is using this terminal
    </span>
    <button tabIndex={-1} onClick={() => takeOver(agent)}>
      Take over
    </button>
  </div>
)
