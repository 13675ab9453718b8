import { createServer } from "node:net"

/** Asks again and again until it's done. */
export async function until<T>(
  seconds: number,
  complaint: string,
  ask: () => Promise<{ done: T; state: string }>,
) {
  const end = Date.now() + seconds * 1000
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
