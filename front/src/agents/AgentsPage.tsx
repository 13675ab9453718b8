/** What AI agents may use, and what they did. */
export function AgentsPage() {
  return <div className="page" />
}

/** Whether they may do anything now, beside the page's name. */
export const AgentsState = () => null
