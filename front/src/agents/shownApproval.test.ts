import { afterEach, beforeEach, expect, test, vi } from "vitest"

import type { AgentsState, Approval } from "../backend"
import { answering, dismiss, followApprovals, useShownApproval } from "./shownApproval"
import { useAgents } from "./store"

const state = (...ids: string[]) =>
  useAgents.setState({ state: { approvals: ids.map((id) => ({ id })) } as AgentsState })
const shown = () => {
  const { approval, isOver } = useShownApproval.getState()
  return approval ? `${approval.id}${isOver ? " is over" : ""}` : ""
}

let stop = () => {}
beforeEach(() => {
  vi.useFakeTimers()
  stop = followApprovals()
})
afterEach(() => stop())

test("a request that was withdrawn stays for a while, and only then comes the next one", async () => {
  state("harmless")
  state("harmless", "other")
  expect(shown()).toBe("harmless")
  state("other", "harmful")
  expect(shown()).toBe("harmless is over")
  await vi.advanceTimersByTimeAsync(4900)
  expect(shown()).toBe("harmless is over")
  await vi.advanceTimersByTimeAsync(200)
  expect(shown()).toBe("other")
})

test("a request that was withdrawn can be dismissed, together with those that the back end hides then", async () => {
  const invoke = vi.fn(async () => ({ approvals: [{ id: "of another" }] }))
  vi.stubGlobal("window", { __VOSTEL__: { invoke } })
  state("first")
  state("second", "of another")
  await dismiss({ agentId: "a" } as Approval)
  expect(invoke).toHaveBeenCalledWith("agents.dismiss_request", { agentId: "a" })
  expect(shown()).toBe("of another")
  await vi.advanceTimersByTimeAsync(6000)
  expect(shown()).toBe("of another")
})

test("a request that an edit of its host has ended still shows where it was for", () => {
  const onHost = (username: string, ...ids: string[]) =>
    useAgents.setState({
      state: {
        approvals: ids.map((id) => ({ id })),
        resolved: { web: { label: { username } } },
      } as unknown as AgentsState,
    })
  onHost("deploy", "restart")
  onHost("root")
  expect(shown()).toBe("restart is over")
  expect(useShownApproval.getState().state?.resolved.web?.label.username).toBe("deploy")
})

test("after an answer the next request comes at once, as soon as it was sent whole", async () => {
  state("first", "second")
  let arrive = () => {}
  const answer = answering(["first"], () => new Promise<void>((resolve) => (arrive = resolve)))
  state("second") // can come before the answer's own result
  expect(shown()).toBe("first")
  arrive()
  await answer
  expect(shown()).toBe("second")

  state("second", "third")
  await answering(["second"], async () => {})
  expect(shown()).toBe("")
  state("third")
  expect(shown()).toBe("third")

  const late = answering(["third"], () => Promise.reject("This request is no longer open."))
  await expect(late).rejects.toMatch("no longer open")
  state("fourth")
  expect(shown()).toBe("third is over")
})
