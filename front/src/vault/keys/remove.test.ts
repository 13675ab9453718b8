import { expect, test, vi } from "vitest"

import "../../../stand-in/backend"
import type { EntrySummary } from "../../backend"
import { ask } from "../../ui/questions"
import { type Host, useHosts } from "../hosts/store"
import { removeKey } from "./remove"
import { useKeys } from "./store"

vi.mock("../../ui/questions", async (original) => ({
  ...(await original<object>()),
  ask: vi.fn(async () => false),
}))

test.each([
  ["another key is left", ["a", "b"], "a", undefined],
  ["the other one was deleted before", ["b"], "b", "You won’t be able to sign in to web-1 anymore."],
  ["the first one was deleted before, and a third is left", ["b", "c"], "b", undefined],
])("deleting a key names hosts that lose their last one: %s", async (_, left, deleted, warning) => {
  const keys = new Map(left.map((entryId) => [entryId, { entryId, label: entryId } as EntrySummary]))
  const host = { id: "h", name: "web-1", authType: "publicKey", sshKeyId: "a", sshKeyIds: ["a", "b", "c"] }
  useKeys.setState({ keys, identities: new Map() })
  useHosts.setState({ hosts: new Map([["h", host as Host]]) })
  await removeKey(keys.get(deleted)!, () => {})
  expect(ask).toHaveBeenLastCalledWith({ title: `Delete ${deleted}?`, text: warning, yes: "Delete" })
})
