import { webcrypto } from "node:crypto"

// Debian's Node lacks this global, which every page has.
globalThis.crypto ??= webcrypto as Crypto
// It has no locks either. The tests need only one.
let last: Promise<unknown> = Promise.resolve()
const request = (_: string, act: () => Promise<unknown>) =>
  new Promise((resolve, reject) => (last = last.then(() => act().then(resolve, reject))))
globalThis.navigator ??= { userAgent: "", locks: { request } } as unknown as Navigator
// xterm.js misreads its character table if the buffer with it is a part of a larger one.
Buffer.poolSize = 0
globalThis.location ??= new URL("http://localhost/") as unknown as Location
