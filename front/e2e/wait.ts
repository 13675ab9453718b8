import { createServer } from "node:net"

/** Seconds. Other tests run at the same time, and computers are slow at times. */
const patience = 40

/** Asks again and again until it's done. */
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
