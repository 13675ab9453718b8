import { expect, test, vi } from "vitest"

import { type EntryData, call } from "../../backend"
import { certificateChange, checkCertificate } from "./certificate"

vi.mock("../../backend", () => ({ call: vi.fn() }))

const validBefore = +new Date(2020, 0, 1, 12) / 1000 // in local time, as the page shows it
const usable = { matchesKey: true, isExpired: false, metadata: { certType: "user", validBefore } }

test.each([
  ["isn’t an OpenSSH certificate", null],
  ["is for another key", { ...usable, matchesKey: false, isExpired: true }],
  ["is for hosts", { ...usable, metadata: { certType: "host" } }],
  ["expired on 2020-01-01", { ...usable, isExpired: true }],
])("a certificate that %s is rejected", async (why, checked) => {
  vi.mocked(call).mockImplementation(async () => checked ?? Promise.reject("Certificate validation failed"))
  await expect(checkCertificate("text", "key")).rejects.toContain(why)
})

test.each([
  ["", undefined, {}],
  ["old\n", "old", {}],
  ["", "old", { certificate: null }],
  [" new ", "old", { certificate: "new" }],
])("typing %j over the certificate %j changes %j", async (typed, certificate, change) => {
  vi.mocked(call).mockResolvedValue(usable)
  const data = { publicKey: "key", ...(certificate && { certificate }) } as EntryData
  expect(await certificateChange(typed, data)).toEqual(change)
})
