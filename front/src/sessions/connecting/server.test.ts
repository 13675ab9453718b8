import { expect, test } from "vitest"

import "../../../stand-in/backend"
import { saveHost } from "../../vault/hosts/saveHosts"
import { loadHosts } from "../../vault/hosts/store"
import { areOnOneServer, serverNow, serverOf } from "./server"

test("behind another jump host, the same address is another server", async () => {
  await loadHosts("me")
  const login = { port: 22, username: "me", authType: "password" as const }
  const rest = { ...login, folderId: null, tags: [], notes: "" }
  const save = (id: string | null, name: string, host: string, jumpHostIds: string[]) =>
    saveHost(id, { ...rest, name, host, jumpHostIds })
  const [one, two] = [await save(null, "one", "gw1", []), await save(null, "two", "gw2", [])]
  const db = await save(null, "db", "10.0.0.5", [one])
  const before = { hostId: db, metadata: serverNow(db)! }
  await save(db, "db", "10.0.0.5", [two])
  const after = { hostId: db, metadata: serverNow(db)! }
  expect([before, after].map(serverOf)).toEqual(["10.0.0.5:22 via gw1:22", "10.0.0.5:22 via gw2:22"])
  expect(areOnOneServer(before, after)).toBe(false)
})
