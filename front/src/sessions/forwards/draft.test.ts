import { expect, test } from "vitest"

import "../../../stand-in/backend"
import { type ForwardDraft, blankForward, meaning, specOf } from "./draft"

const taken = new Set([5432, 5433, 8080])
const others = [{ id: "db", name: "Database", localPort: 5432, targetHost: "localhost", targetPort: 5432 }]
const draft = (change: Partial<ForwardDraft>): ForwardDraft => ({ ...blankForward, ...change })

test.each<[Partial<ForwardDraft>, string]>([
  [{ targetPort: 6379 }, "localhost:6379 on this computer connects to port 6379 on db-1."],
  [{ targetPort: 5432 }, "localhost:5434 on this computer connects to port 5432 on db-1."],
  [{ targetPort: 80 }, "localhost:8081 on this computer connects to port 80 on db-1."],
  [{ targetPort: 1, localPort: 5432 }, "localhost:5432 on this computer connects to port 1 on db-1."],
  [{ targetPort: 1, targetHost: "::2" }, "localhost:8001 on this computer connects to [::2]:1."],
  [{}, ""],
])("%o", (change, sentence) => expect(meaning(draft(change), taken, "db-1")).toBe(sentence))

test("a forward that would keep others of its host from starting is rejected", () => {
  const make = (change: Partial<ForwardDraft>) => () => specOf(draft(change), "id", taken, others)
  expect(make({ targetPort: 80, targetHost: " [::1] " })().targetHost).toBe("::1")
  expect(make({})).toThrow("Enter both ports")
  expect(make({ targetPort: 80, localPort: 5432 })).toThrow("localhost:5432 is already used by Database")
  expect(make({ targetPort: 80, targetHost: "two words" })).toThrow("without spaces")
})
