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

export function freePort(): Promise<number> {
  return new Promise((resolve) => {
    const server = createServer().listen(0, "127.0.0.1", () => {
      const { port } = server.address() as { port: number }
      server.close(() => resolve(port))
    })
  })
}
