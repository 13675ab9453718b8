import { expect, test } from "vitest"

import type { JumpProgress } from "../../backend"
import { type Host, useHosts } from "../../vault/hosts/store"
import { useKeys } from "../../vault/keys/store"
import { keyGone, missingSecret } from "./secrets"

const host = (id: string, more: Partial<Host>): [string, Host] => [
  id,
  {
    id,
    name: id,
    host: id,
    port: 22,
    username: "me",
    createdAt: 0,
    authType: "password",
    folderId: null,
    lastUsedAt: null,
    ...more,
  },
]
useHosts.setState({
  hosts: new Map([
    host("plain", { passwordLength: 6 }),
    host("bare", {}),
    host("keyed", { authType: "publicKey", sshKeyId: "key" }),
    host("far", { passwordLength: 6, jumpHostIds: ["bare"] }),
    host("lone", { authType: "publicKey", sshKeyId: "deleted" }),
    host("behind lone", { authType: "publicKey", sshKeyId: "key", jumpHostIds: ["lone"] }),
  ]),
})
useKeys.setState({
  keys: new Map([["key", { entryId: "key", entryType: "ssh-key", label: "Laptop", createdAt: 0 }]]),
})

const step = (hostId: string, stage: JumpProgress["stage"]): JumpProgress => ({
  connectionId: "",
  hop: null,
  hostId,
  hostName: hostId,
  stage,
})

test.each([
  ["Authentication failed: Password authentication requires password field", "bare", [], "me@bare"],
  ["Authentication failed: Password authentication requires password field", "far", [], "me@bare"],
  [
    "Failed to connect: Authentication failed: Keyboard-interactive authentication failed",
    "far",
    [step("bare", "signedIn"), step("far", "verified")],
    "me@far",
  ],
  [
    "Server does not offer a supported authentication method. Offered: publickey, password",
    "plain",
    [step("plain", "verified")],
    "me@plain",
  ],
  ["Authentication failed: The passphrase is wrong.", "keyed", [step("keyed", "verified")], "the key Laptop"],
  ["Server does not offer a supported authentication method. Offered: publickey", "plain", [], undefined],
  ["Failed to request shell: Connection reset", "plain", [step("plain", "signedIn")], undefined],
  ["Failed to connect: Connection refused", "plain", [], undefined],
])("%s", (reason, target, steps, whose) => expect(missingSecret(reason, target, steps)?.whose).toBe(whose))

test.each([
  ["lone", "lone"],
  ["behind lone", "lone"],
  ["keyed", undefined],
  ["bare", undefined],
])("whether the way to %s lacks a key", (target, lacking) => expect(keyGone(target)?.host.id).toBe(lacking))
