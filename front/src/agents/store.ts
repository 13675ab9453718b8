import { create } from "zustand"

import type { AgentsState } from "../backend"

interface AgentsView {
  /** As last reported by the back end. */
  state: AgentsState | null
  /** Why the state couldn't be loaded. */
  error: string
}

const nothing: AgentsView = { state: null, error: "" }

export const useAgents = create<AgentsView>(() => nothing)

/** Updates the state with the result of a command. */
export async function updateFrom(answer: Promise<AgentsState>) {
  useAgents.setState({ state: await answer, error: "" })
}

export const forgetAgents = () => useAgents.setState(nothing, true)
