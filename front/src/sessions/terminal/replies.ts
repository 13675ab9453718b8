/** In bytes. A host reads a reply before it needs the next one; a file that is printed by mistake may ask for millions. */
const mostReplyBytes = 4096

/** Sends a terminal's own replies, for example where its cursor is. Those to one piece of output go together, and
 *  further ones are dropped while many are on their way. */
export class Replies {
  private waiting = ""
  private onTheWay = 0

  constructor(private readonly send: (text: string) => Promise<unknown>) {}

  add(reply: string) {
    if (this.onTheWay + this.waiting.length + reply.length > mostReplyBytes) return
    // Before anything else happens, so that text typed from now on follows it.
    if (!this.waiting) queueMicrotask(() => this.flush())
    this.waiting += reply
  }

  private async flush() {
    const text = this.waiting
    this.waiting = ""
    this.onTheWay += text.length
    await this.send(text)
    this.onTheWay -= text.length
  }
}
