import { beforeAll, beforeEach, expect, test, vi } from "vitest"

import "../../stand-in/backend"
import { until } from "../ui/stores"
import { useQuestions } from "../ui/questions"
import { saveHost } from "../vault/hosts/saveHosts"
import { loadHosts } from "../vault/hosts/store"
import { loadKeys } from "../vault/keys/store"
import { followTerminals } from "../sessions/terminal/terminals"
import { followWorkspace, show, tabNow, useWorkspace } from "../workspace/workspace"
import { followWindowRequests } from "./windowRequests"

vi.mock("../sessions/terminal/screen", () => ({
  screens: new Map(),
  Screen: class {
    listen() {}
    lines = () => ({})
    dispose() {}
  },
}))

declare const standIn: { emit: (event: string, payload: unknown) => void }

beforeAll(async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true })
  followWorkspace()
  followTerminals()
  followWindowRequests()
  await loadHosts("me")
  await loadKeys("me")
})
beforeEach(() => useQuestions.setState({ questions: [] }))

/** Lets an agent open a terminal on a host that rejects the saved password. Returns its tab. */
async function agentOpens() {
  const hostId = await saveHost(null, {
    ...{ name: "password", host: "password", folderId: null, jumpHostIds: [], tags: [], notes: "" },
    ...{ port: 22, username: "root", authType: "password", password: "wrong" },
  })
  standIn.emit("agents://open-terminal", { hostId, agentName: "Laptop", requestId: hostId, levels: {} })
  const isAsked = () => useQuestions.getState().questions.length > 0
  await until(useQuestions, isAsked)
  return useQuestions.getState().questions[0]!.place
}

test("an agent's terminal that isn't signed in to closes after a while, but not under the user", async () => {
  const answers = vi.spyOn(window.__VOSTEL__, "invoke")
  const isTold = () => answers.mock.calls.filter(([command]) => command === "agents.ask_to_sign_in").length
  const failed = () => answers.mock.calls.filter(([command]) => command === "agents_bridge_answer").length
  const unseen = await agentOpens()
  expect(isTold()).toBe(1)
  await vi.advanceTimersByTimeAsync(115_000)
  await until(useWorkspace, ({ tabs }) => !tabs[unseen])
  expect(failed()).toBe(1)

  const used = await agentOpens()
  await show(used)
  await vi.advanceTimersByTimeAsync(116_000)
  await vi.waitFor(() => expect(failed()).toBe(2))
  expect(tabNow(used)).toBeDefined()
  expect(useQuestions.getState().questions.map(({ place }) => place)).toEqual([used])
})
