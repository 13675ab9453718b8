import { webcrypto } from "node:crypto"

// Debian's Node doesn't have what every page has.
globalThis.crypto ??= webcrypto as Crypto
// The terminal's table of characters is read wrongly from a piece of a larger buffer.
Buffer.poolSize = 0
globalThis.location ??= new URL("http://localhost/") as unknown as Location
