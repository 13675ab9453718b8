import { Line } from "../ui/Line"
import { counted } from "../ui/text"
import { goHome } from "../vault/home"
import { useAgents } from "./store"

/** The section in the settings that leads to the page for AI agents. Error messages and agents refer users to it. */
export function AgentSettings() {
  const state = useAgents(({ state }) => state)
  return (
    <section>
      <h2>AI agents</h2>
      <Line label="Access" buttons={<button onClick={() => goHome("agents")}>Manage</button>}>
        {state?.enabled ? "On" : "Off"}
        {!!state?.keys.length && `, ${counted(state.keys.length, "access key")}`}
      </Line>
    </section>
  )
}
