import { create } from "zustand"

import { type AgentsState, type Approval, call } from "../backend"
import { updateFrom, useAgents } from "./store"

/** The request that the user is asked about. There is only one at a time. */
interface Shown {
  approval: Approval | null
  /** Whether it has ended without the user's answer. */
  isOver: boolean
  /** The agents' state from when it was last open. An edit of its host may have ended it. */
  state: AgentsState | null
}

const none: Shown = { approval: null, isOver: false, state: null }
export const useShownApproval = create<Shown>(() => none)

/** In milliseconds. How long a request stays that has ended. Otherwise an agent could withdraw a harmless one while the
 *  user is about to allow it, and have the next one allowed. */
const farewell = 5000

/** The requests that the user has answered. The state may still contain them. */
const answered = new Set<string>()
/** The number of answers under way. */
let sending = 0

/** Sends the user's answer to requests. */
export async function answering(ids: readonly string[], send: () => Promise<unknown>) {
  ++sending
  try {
    await send()
    ids.forEach((id) => answered.add(id))
  } finally {
    --sending
    update()
  }
}

function update() {
  const { approval, isOver } = useShownApproval.getState()
  if (isOver || sending) return
  const { state } = useAgents.getState()
  const open = state?.approvals ?? []
  const isOpen = (id: string) => open.some((one) => one.id === id)
  if (approval && !answered.has(approval.id)) {
    if (isOpen(approval.id)) return useShownApproval.setState({ state })
    useShownApproval.setState({ isOver: true })
    timer = setTimeout(next, farewell)
    return
  }
  for (const id of answered) if (!isOpen(id)) answered.delete(id)
  // The back end sends only the first request whole.
  const [first] = open
  useShownApproval.setState({ approval: first && !answered.has(first.id) ? first : null, state })
}

let timer: ReturnType<typeof setTimeout> | undefined

function next() {
  useShownApproval.setState(none)
  update()
}

/** Closes a request that has ended. */
export async function dismiss({ agentId }: Approval) {
  await updateFrom(call("agents.dismiss_request", { agentId })) // may hide the next one
  clearTimeout(timer)
  next()
}

/** Chooses the request to show until the returned function is called. */
export function followApprovals() {
  const stop = useAgents.subscribe(update)
  return () => {
    stop()
    clearTimeout(timer)
    answered.clear()
    useShownApproval.setState(none)
  }
}
