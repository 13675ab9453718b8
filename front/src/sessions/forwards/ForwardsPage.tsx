/** What hosts serve, reachable on this computer. */
export function ForwardsPage() {
  return <div className="page" />
}

/** How many are lost, beside the page's name. */
export const LostForwards = () => null
