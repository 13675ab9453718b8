import { beforeAll, expect, test, vi } from "vitest"

import "../../../stand-in/backend"
import { loadHosts, saveHost } from "../../vault/hosts/store"
import { readEntry } from "../../vault/entries"
import { type Tab, answerHostKey, closeTerminal, openTerminal, useSessions } from "./sessions"

vi.mock("./screen", () => ({
  Screen: class {
    listen() {}
    begin() {}
    leave() {}
    dispose() {}
  },
}))

const draft = { port: 22, username: "root", authType: "none" as const, jumpHostIds: [], tags: [], notes: "" }
const hosts = new Map<string, string>()
const tab = (id: string) => useSessions.getState().tabs.find((tab) => tab.id === id)!
const reaches = (id: string, phase: Partial<Tab["phase"]>) =>
  vi.waitFor(() => expect(tab(id).phase).toMatchObject(phase), { timeout: 5000 })

beforeAll(async () => {
  await loadHosts("me")
  for (const name of ["web", "new", "changed", "refuses"])
    hosts.set(name, await saveHost(null, { name, host: name, folderId: null, ...draft }))
})

test("a host that lets us in", async () => {
  const id = openTerminal(hosts.get("web")!)
  await reaches(id, { at: "open" })
})

test("a host that refuses, in the back end's words", async () => {
  const id = openTerminal(hosts.get("refuses")!)
  await reaches(id, { at: "failed", reason: expect.stringContaining("took none of your credentials") })
})

test.each([
  ["new", true, { at: "open" }],
  ["changed", false, { at: "failed" }],
] as const)("a %s host key, trusted: %s", async (name, accept, phase) => {
  const id = openTerminal(hosts.get(name)!)
  await reaches(id, { at: "connecting", question: expect.objectContaining({ hostName: name }) })
  await answerHostKey(id, accept)
  await reaches(id, phase)
})

test("a trusted key is kept with its host", async () => {
  const host = await saveHost(null, { ...draft, name: "new", host: "other", folderId: null })
  const kept = async () => (await readEntry("host", "me", host)).encryptedPayload
  const before = await kept()
  const id = openTerminal(host)
  await reaches(id, { at: "connecting", question: expect.anything() })
  await answerHostKey(id, true)
  await vi.waitFor(async () => expect(await kept()).not.toBe(before))
})

test("a tab that is closed while it connects stays closed", async () => {
  const id = openTerminal(hosts.get("web")!)
  await closeTerminal(id)
  await new Promise((resolve) => setTimeout(resolve, 200))
  expect(tab(id)).toBeUndefined()
})
