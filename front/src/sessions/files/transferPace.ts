/** The time constant for smoothing the speed, in milliseconds. */
const calm = 3000
/** After this many milliseconds without progress, speed and end are unknown. */
const longestRest = 5000

/** Estimates the speed and the remaining time of a transfer, smoothed so that they don't jump. */
export class Pace {
  /** In bytes per second. */
  speed = 0
  private since = 0
  private done = 0
  private end = 0
  private movedAt = 0

  /** Call it regularly with the number of bytes that are done, and their total. */
  update(done: number, total: number, now = performance.now()) {
    const passed = now - this.since
    if (!this.since || done < this.done) {
      Object.assign(this, { since: now, done, speed: 0, end: 0, movedAt: now })
      return
    }
    if (done > this.done) this.movedAt = now
    else if (now - this.movedAt >= longestRest)
      return void Object.assign(this, { since: now, speed: 0, end: 0 })
    if (passed < 100) return
    const measured = ((done - this.done) * 1000) / passed
    // The first measurement counts in full.
    const weight = this.speed ? 1 - Math.exp(-passed / calm) : 1
    this.speed += (measured - this.speed) * weight
    Object.assign(this, { since: now, done })
    if (this.speed < 1 || done > total) return void (this.end = 0)
    // Keep the estimated end unless it's clearly off, so that the remaining seconds count down evenly.
    const end = now + ((total - done) * 1000) / this.speed
    if (Math.abs(end - this.end) > 1000 + (end - now) * 0.15) this.end = end
  }

  /** Forgets the speed while nothing is being transferred. */
  rest() {
    this.since = 0
    this.speed = 0
    this.end = 0
  }

  /** Whether nothing has come for a while, though there is more. */
  isStalled(total: number, now = performance.now()) {
    return !!this.since && this.done < total && now - this.movedAt >= longestRest
  }

  /** Returns the remaining seconds, once they can be estimated. */
  left(now = performance.now()): number | undefined {
    return this.end ? Math.max(1, Math.round((this.end - now) / 1000)) : undefined
  }
}
