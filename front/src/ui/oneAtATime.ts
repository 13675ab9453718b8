/** Returns a function that runs a task, but never twice at the same time. Calls during a run cause one more run after
 *  it. */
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
