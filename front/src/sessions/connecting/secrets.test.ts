import { expect, test, vi } from "vitest"

import { type Host, useHosts } from "../../vault/hosts/store"
import { useKeys } from "../../vault/keys/store"
import type { ErrorKind } from "../../backend"
import { asSaved } from "./connectAs"
import { awaitSecret, giveSecret, keyGone, missingSecret, replacesSaved, secretAccepted } from "./secrets"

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
    host("keyed", { authType: "publicKey", sshKeyId: "key" }),
    host("lone", { authType: "publicKey", sshKeyId: "deleted" }),
    host("behind lone", { authType: "publicKey", sshKeyId: "key", jumpHostIds: ["lone"] }),
    host("far behind lone", { authType: "publicKey", sshKeyId: "key", jumpHostIds: ["behind lone"] }),
    host("known", { authType: "identity", identityId: "identity" }),
  ]),
})
const entry = { createdAt: 0, label: "Laptop" }
useKeys.setState({
  keys: new Map([["key", { ...entry, entryId: "key", entryType: "ssh-key" }]]),
  identities: new Map([
    [
      "identity",
      { ...entry, entryId: "identity", entryType: "identity", username: "you", hasPassword: true },
    ],
  ]),
})

test.each([
  ["plain", "password", null, "me@plain"],
  ["known", "password", null, "you@known"],
  ["keyed", "passphrase", "key", "the key Laptop"],
  ["known", "passphrase", "key", "the key Laptop"],
  ["known", "passphrase", "a lost key", undefined],
  ["a lost host", "password", null, undefined],
] as const)("finds out whose secret is missing: %s, %s", (hostId, secret, keyId, whose) =>
  expect(missingSecret({ connectionId: "", hostId, secret, keyId })?.whose).toBe(whose),
)

test("with a chosen identity, a host's own missing key doesn't matter", () => {
  const chosen = (host: string, identity: string) => ({ identities: { [host]: identity } })
  const wanted = { connectionId: "", hostId: "keyed", secret: "password", keyId: null } as const
  expect(missingSecret(wanted, chosen("keyed", "identity"))?.whose).toBe("you@keyed")
  expect(keyGone("behind lone", "other", chosen("lone", "identity"))).toBeNull()
  expect(keyGone("behind lone", "other", chosen("lone", "deleted"))).toMatchObject({ what: "identity" })
})

test.each([
  ["lone", "lone"],
  ["behind lone", "lone"],
  ["far behind lone", "lone"],
  ["keyed", undefined],
  ["plain", undefined],
  ["known", undefined],
  ["known", "known", "keyMissing"],
] as const)("finds the missing key on the way to %s", (target, lacking, kind?: ErrorKind) =>
  expect(keyGone(target, kind ?? "other")?.host.id).toBe(lacking),
)

test("a password that replaces a rejected one in the vault is saved there too, even after a typing mistake", async () => {
  const saved = missingSecret({ connectionId: "", hostId: "plain", secret: "password", keyId: null })!
  expect(replacesSaved(saved)).toBe(true)
  const typed = { ...saved, rejected: "typed" as const, change: async () => {} }
  expect(replacesSaved(typed)).toBe(false)
  await giveSecret(typed, "mistyped", true)
  expect(replacesSaved(typed)).toBe(true)
})

test("panes that ask for the same password connect once a host has accepted it", async () => {
  const wanted = (hostId: string) =>
    missingSecret({ connectionId: "", hostId, secret: "password", keyId: null })!
  const same = vi.fn()
  const other = vi.fn()
  awaitSecret(wanted("plain"), same)
  awaitSecret(wanted("known"), other)
  awaitSecret(wanted("plain"), other)() // the question has been closed
  const typed = { ...wanted("plain"), change: async () => {}, accepted: async () => {} }
  await giveSecret(typed, "secret", false)
  await secretAccepted("plain", asSaved, performance.now())
  expect(same).toHaveBeenCalledOnce()
  expect(other).not.toHaveBeenCalled()
})

test("a one-time code isn’t saved, and counts as rejected only once one was typed", async () => {
  const wanted = { connectionId: "", hostId: "plain", secret: "code", keyId: null } as const
  const first = missingSecret(wanted)!
  const password = {
    ...missingSecret({ ...wanted, secret: "password" })!,
    change: async () => {},
    accepted: vi.fn(),
  }
  await giveSecret(password, "secret", true) // the host asks for a code instead
  expect(first).toMatchObject({ what: "Code", whose: "plain", canSave: false, rejected: null })
  await giveSecret({ ...first, change: async () => {} }, "123456", false)
  expect(missingSecret(wanted)).toMatchObject({ rejected: "typed" })
  await secretAccepted("plain", asSaved, performance.now())
  expect(missingSecret(wanted)).toMatchObject({ rejected: null })
  expect(password.accepted).not.toHaveBeenCalled()
})

test("a question for a password names its identity and host as they are called now", () => {
  const wanted = (hostId: string) =>
    missingSecret({ connectionId: "", hostId, secret: "password", keyId: null })!
  const secrets = [wanted("known"), wanted("plain")]
  const { identities } = useKeys.getState()
  const identity = { ...identities.get("identity")!, username: "deploy" }
  useKeys.setState({ identities: new Map([["identity", identity]]) })
  useHosts.setState(({ hosts }) => ({ hosts: new Map([...hosts, host("plain", { username: "root" })]) }))
  expect(secrets.map(({ whose }) => whose)).toEqual(["deploy@known", "root@plain"])
})
