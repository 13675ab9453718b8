/** Makes something that may be wanted at any moment: one run goes on at a time, and what is wanted meanwhile is one more
 *  run after it. */
export function oneAtATime(run: () => Promise<unknown>) {
  let wanted = false
  let running = false
  return async () => {
    wanted = true
    if (running) return
    running = true
    try {
      while (wanted) {
        wanted = false
        await run()
      }
    } finally {
      running = false
    }
  }
}
