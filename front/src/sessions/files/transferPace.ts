/** In milliseconds: how long a change of speed takes to show. */
const calm = 3000

/** How fast something goes and when it will be done, without the jumps of each moment. */
export class Pace {
  /** Bytes a second. */
  speed = 0
  private since = 0
  private done = 0
  private end = 0

  /** Hears now and then how much is done of it all. */
  hear(done: number, total: number, now = Date.now()) {
    const passed = now - this.since
    if (!this.since || done < this.done) {
      Object.assign(this, { since: now, done, speed: 0, end: 0 })
      return
    }
    if (passed < 100) return
    const measured = ((done - this.done) * 1000) / passed
    // The first seconds count for what they are.
    const weight = this.speed ? 1 - Math.exp(-passed / calm) : 1
    this.speed += (measured - this.speed) * weight
    Object.assign(this, { since: now, done })
    if (this.speed < 1 || done > total) return void (this.end = 0)
    // The end stays where it was said to be unless it's plainly elsewhere: so the seconds count down.
    const end = now + ((total - done) * 1000) / this.speed
    if (Math.abs(end - this.end) > 1000 + (end - now) * 0.15) this.end = end
  }

  /** It isn't going on now. */
  rest() {
    this.since = 0
    this.speed = 0
    this.end = 0
  }

  /** In seconds, once that can be told. */
  left(now = Date.now()): number | undefined {
    return this.end ? Math.max(1, Math.round((this.end - now) / 1000)) : undefined
  }
}
