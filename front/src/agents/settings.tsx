import { type AgentsState, call } from "../backend"
import { Field } from "../ui/Form"
import { ask, askToSave } from "../ui/questions"
import { counted, plain } from "../ui/text"
import { take } from "./store"

/** What ends for agents: all of it, or what one key has begun. */
export function lossesOf({ terminals, approvals }: AgentsState, agentId?: string): string {
  const ofAgent = (all: { agentId: string }[]) =>
    all.filter((one) => !agentId || one.agentId === agentId).length
  const theirs = terminals.filter(
    ({ takenOver, ...one }) => !takenOver && (!agentId || one.agentId === agentId),
  )
  const hosts = [...new Set(theirs.map(({ hostName }) => plain(hostName, 40)))]
  const named = hosts.length > 3 ? counted(hosts.length, "host") : hosts.join(", ")
  const lost = [
    theirs.length && `${counted(theirs.length, "terminal")} on ${named}`,
    ofAgent(approvals) && counted(ofAgent(approvals), "open question"),
  ].filter(Boolean)
  if (!lost.length) return ""
  const stay = theirs.length ? " The tabs stay open, and are yours." : ""
  return `It ends ${lost.join(" and ")}.${stay}`
}

export async function setEnabled(enabled: boolean, state: AgentsState) {
  const text = enabled ? "" : lossesOf(state)
  if (text && !(await ask({ title: "Switch agents off?", text, yes: "Switch off" }))) return
  await take(call("agents_set_enabled", { enabled }))
}

/** Asks at which port agents find vostel. */
export function askForPort(state: AgentsState) {
  let port = state.listenError ? state.port + 1 : state.port
  askToSave({
    title: "Where do agents find vostel?",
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
          On this computer only. Agents that know the old address have to be told the new one.
        </p>
      </>
    ),
    save: () => take(call("agents_set_port", { port })),
  })
}
