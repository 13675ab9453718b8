import { expect, test, vi } from "vitest"

import { type EntrySummary, call } from "../backend"
import { type Host, useHosts } from "../vault/hosts/store"
import { useKeys } from "../vault/keys/store"
import { followHosts } from "./sendHosts"

vi.mock("../backend", () => ({ call: vi.fn(async () => null) }))

test("hosts are sent with their users, and not without them while identities load", async () => {
  const address = { host: "web", port: 22, username: "root" }
  const host = { id: "web", name: "web", ...address, authType: "identity", identityId: "me" } as Host
  const identity = { entryId: "me", username: "mira" } as EntrySummary
  const started = vi.fn()
  const stop = followHosts(started)
  const sent = () =>
    vi
      .mocked(call)
      .mock.calls.flatMap(([command, args]) =>
        command === "agents_set_tree" ? [(args as { tree: any }).tree.hosts.web?.label.username] : [],
      )
  const settle = () => new Promise((resolve) => setTimeout(resolve))

  useHosts.setState({ hosts: new Map([["web", host]]), loading: false })
  await settle()
  expect(started).not.toHaveBeenCalled()

  useKeys.setState({ loading: false, error: "The database is locked" })
  await settle()
  expect(started).toHaveBeenCalledOnce() // agents may still use what the back end knows
  expect(sent()).toEqual([])

  useKeys.setState({ identities: new Map([["me", identity]]), error: "" })
  await settle()
  expect(sent()).toEqual(["mira"])

  useHosts.setState({ hosts: new Map(), error: "The database is locked" })
  await settle()
  expect(sent()).toEqual(["mira"])
  stop()
})
