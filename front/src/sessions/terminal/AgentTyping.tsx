import { useEffect, useState } from "react"

import { type AgentTerminalInfo, call, on } from "../../backend"
import { plain } from "../../ui/text"

/** Whether programs in a terminal may be an agent's. */
export const isAgents = ({ takenOver, accessEnded }: AgentTerminalInfo) => !takenOver || !!accessEnded

/** Returns the agent that uses a session, or has used it until it lost its access. */
export function useAgentIn(sessionId: string | null): AgentTerminalInfo | null {
  const [agent, setAgent] = useState<AgentTerminalInfo | null>(null)
  useEffect(() => {
    if (!sessionId) return
    let current = true
    const refresh = async () => {
      const found = await call("agents_terminal_info", { sessionId }).catch(() => null)
      if (current) setAgent(found && isAgents(found) ? found : null)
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

/** Shows which agent uses a terminal, or has used it. It's in a corner above the terminal, where it can't scroll away and moves no lines. */
export const AgentTyping = ({ agent }: { agent: AgentTerminalInfo }) => (
  <div className="pane-note" role="status">
    <span>
      <b>{plain(agent.agentName, 60)}</b>{" "}
      {agent.accessEnded
        ? "used this terminal. Its programs may still be running."
        : "is using this terminal"}
    </span>
    <button tabIndex={-1} onClick={() => takeOver(agent)}>
      {agent.accessEnded ? "Dismiss" : "Take over"}
    </button>
  </div>
)
