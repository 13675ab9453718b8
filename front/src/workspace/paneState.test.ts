import { expect, test } from "vitest"

import type { SessionTab, TabStatus } from "../backend"
import { hostStates } from "./paneState"

const pane = (hostId: string, status: TabStatus, more: Partial<SessionTab> = {}) =>
  ({ id: `${hostId}-${status}`, hostId, status, type: "ssh", metadata: {}, ...more }) as SessionTab

test("A host shows the best of its sessions, and none that has ended", () => {
  const panes = [
    pane("web", "error"),
    pane("web", "connected"),
    pane("db", "error"),
    pane("mail", "connecting"),
    pane("nas", "disconnected"),
    pane("never", "error", { metadata: { errorKind: "other" } as SessionTab["metadata"] }),
  ]
  const states = hostStates(panes, ({ hostId }) => hostId === "mail")
  expect([...states].map(([id, { word }]) => [id, word])).toEqual([
    ["web", "connected"],
    ["db", "disconnected"],
    ["mail", "needs input"],
  ])
})
