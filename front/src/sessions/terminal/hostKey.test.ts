import { expect, test } from "vitest"

import { compareKey, readKey } from "./hostKey"

const key = "AAAAC3NzaC1lZDI1NTE5AAAAIPyEtFgxl06PuILHbRnkjs8lxz6USZ3qkwOo7X4LPbJi"
const fingerprint = "SHA256:xdQkUhXkiBxQ8WJfrjTmVrk+nzo3YfBKOE/yDrDjB8Y"

test.each([
  ["the fingerprint", ` ${fingerprint} `, "same"],
  ["what ssh-keygen -l prints", `256 ${fingerprint} host (ED25519)`, "same"],
  ["a line of known_hosts", `web-1,10.0.0.1 ssh-ed25519 ${key}`, "same"],
  ["another fingerprint", fingerprint.replace("xdQ", "xdq"), "other"],
  ["another public key", `ssh-ed25519 ${key.replace("PyE", "Pye")}`, "other"],
  ["an MD5 fingerprint", "MD5:16:27:ac:a5:76:28:2d:36:63:1b:56:4d:eb:df:a6:48", "unclear"],
])("compares a host key with %s", async (_, text, result) =>
  expect(compareKey(await readKey(`ssh-ed25519 ${key}`), text)).toBe(result),
)
