import { create } from "zustand"

import type { AgentsState } from "../backend"

interface AgentsView {
  /** As the back end has last told it. */
  state: AgentsState | null
  /** Why it couldn't. */
  error: string
}

const nothing: AgentsView = { state: null, error: "" }

export const useAgents = create<AgentsView>(() => nothing)

/** Takes over what a command answers. */
export async function take(answer: Promise<AgentsState>) {
  useAgents.setState({ state: await answer, error: "" })
}

export const forgetAgents = () => useAgents.setState(nothing, true)
