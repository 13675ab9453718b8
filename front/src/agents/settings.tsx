import { type AgentsState, call } from "../backend"
import { Field } from "../ui/Form"
import { ask, askToSave } from "../ui/questions"
import { counted, plain } from "../ui/text"
import { updateFrom } from "./store"

/** Returns a sentence on what will stop if all agents are turned off, or if one agent's key is revoked. */
export function lossesOf({ terminals, approvals }: AgentsState, agentId?: string): string {
  const ofAgent = (all: { agentId: string }[]) =>
    all.filter((one) => !agentId || one.agentId === agentId).length
  const theirs = terminals.filter(
    ({ takenOver, ...one }) => !takenOver && (!agentId || one.agentId === agentId),
  )
  const hosts = [...new Set(theirs.map(({ hostName }) => plain(hostName, 40)))]
  const named = hosts.length > 3 ? counted(hosts.length, "host") : hosts.join(", ")
  const lost = [
    theirs.length && `ends agent control of ${counted(theirs.length, "terminal")} on ${named}`,
    ofAgent(approvals) && `cancels ${counted(ofAgent(approvals), "pending request")}`,
  ].filter(Boolean)
  if (!lost.length) return ""
  const stay = theirs.length ? " The terminals stay open for you." : ""
  return `This ${lost.join(" and ")}.${stay}`
}

export async function setEnabled(enabled: boolean, state: AgentsState) {
  const text = enabled ? "" : lossesOf(state)
  if (text && !(await ask({ title: "Turn off AI agents?", text, yes: "Turn off" }))) return
  await updateFrom(call("agents_set_enabled", { enabled }))
}

/** Asks for the port of the MCP server. */
export function askForPort(state: AgentsState) {
  let port = state.listenError ? state.port + 1 : state.port
  askToSave({
    title: "Port for AI agents",
    fields: (
      <>
        <Field label="Port">
          <input
            type="number"
            min={1024}
            max={65535}
            required
            defaultValue={port}
            onChange={(event) => (port = event.target.valueAsNumber)}
          />
        </Field>
        {state.listenError && <p className="quiet">{state.listenError}</p>}
        <p className="quiet">
          Only programs on this computer can connect. After a change, update the address in each agent’s
          configuration.
        </p>
      </>
    ),
    save: () => updateFrom(call("agents_set_port", { port })),
  })
}
