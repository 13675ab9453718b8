import { webcrypto } from "node:crypto"

// Debian's Node doesn't have what every page has.
globalThis.crypto ??= webcrypto as Crypto
