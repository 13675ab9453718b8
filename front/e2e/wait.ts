import { rmSync } from "node:fs"
import { createServer } from "node:net"

/** In seconds. Long, since other tests run at the same time and the computer may be busy. */
const patience = 40

/** Calls `ask` repeatedly until it returns a result in `done`. */
export async function until<T>(complaint: string, ask: () => Promise<{ done: T; state: string }>) {
  const end = Date.now() + patience * 1000
  for (;;) {
    const { done, state } = await ask()
    if (done) return done
    if (Date.now() > end) throw new Error(`${complaint}\n${state}`)
    await new Promise((resolve) => setTimeout(resolve, 30))
  }
}

/** Returns a free port, below those that the system gives to other programs. */
export function freePort(): Promise<number> {
  const port = 10_000 + Math.floor(Math.random() * 20_000)
  return new Promise((resolve) => {
    const server = createServer()
      .on("error", () => resolve(freePort()))
      .listen(port, "127.0.0.1", () => server.close(() => resolve(port)))
  })
}

/** Deletes a folder, although programs that are ending may still write into it. The retries of `rmSync` don't see new
 *  files. */
export const removeFolder = (path: string) =>
  until(`${path} can't be deleted`, async () => {
    try {
      rmSync(path, { recursive: true, force: true })
      return { done: true, state: "" }
    } catch (error) {
      return { done: false, state: String(error) }
    }
  })
