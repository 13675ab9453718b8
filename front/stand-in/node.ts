import { webcrypto } from "node:crypto"

// Debian's Node lacks this global, which every page has.
globalThis.crypto ??= webcrypto as Crypto
// xterm.js misreads its character table if the buffer with it is a part of a larger one.
Buffer.poolSize = 0
globalThis.location ??= new URL("http://localhost/") as unknown as Location
