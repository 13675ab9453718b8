import { type MouseEvent, useLayoutEffect, useRef } from "react"

import { type Approval, call, on } from "../backend"
import { Asked, Question } from "../ui/Question"
import { closeQuestion, openQuestion } from "../ui/questions"
import { guard, surprise } from "../ui/surprise"
import { counted, plain } from "../ui/text"
import { useAction } from "../ui/useAction"
import { ApprovalQuestion, titleOf } from "./ApprovalQuestion"
import { answering, followApprovals, useShownApproval } from "./shownApproval"
import { useAgents } from "./store"
import "./Approvals.css"

const id = "agents"
const none: Approval[] = []

/** Shows agents' requests in the corner of the main window, on every page and tab. Returns the function that stops
 *  this. */
export function showApprovals() {
  const stops = [
    () => closeQuestion(id),
    useShownApproval.subscribe(({ approval }, before) => {
      if (!approval) closeQuestion(id)
      else if (!before.approval) openQuestion({ id, place: "corner", show: () => <Approvals /> })
    }),
    followApprovals(),
  ]
  return () => stops.reverse().forEach((stop) => stop())
}

function Approvals() {
  const { approval, isOver } = useShownApproval()
  const others = useAgents(({ state }) => state?.approvals ?? none).filter(({ id }) => id !== approval?.id)
  const moveGuard = useMoveGuard(approval?.id)
  if (!approval) return null
  return (
    <div className="approvals" {...moveGuard}>
      <Asked
        key={`${approval.id} ${isOver}`}
        value={{ question: isOver ? null : approval, takesFocus: false }}
      >
        <ApprovalQuestion approval={approval} isOver={isOver} />
      </Asked>
      {others.length > 0 && !isOver && <Others others={others} open={[approval, ...others]} />}
    </div>
  )
}

/** When a request is answered, the next one takes its place, and a long one makes room for others. Clicks are ignored for
 *  a moment then, as they may be meant for what was there before. */
function useMoveGuard(id: string | undefined) {
  const box = useRef<HTMLDivElement>(null)
  const before = useRef("")
  const moved = useRef(-Infinity)
  useLayoutEffect(() => {
    const now = `${id} ${box.current?.querySelector(".buttons")?.getBoundingClientRect().top}`
    if (before.current !== now) moved.current = performance.now()
    before.current = now
  })
  const stop = (event: MouseEvent) => {
    if (performance.now() - moved.current > surprise) return
    event.preventDefault()
    event.stopPropagation()
  }
  return { ref: box, onMouseDownCapture: stop, onClickCapture: stop }
}

/** The most requests to list. More must not cover what the user is doing. */
const mostListedRequests = 3

/** The requests after the first one, in one line each. `open` are those that the user can deny together. */
function Others({ others, open }: { others: Approval[]; open: Approval[] }) {
  const { run, busy } = useAction()
  const rest = others.length - mostListedRequests
  const ids = open.map(({ id }) => id)
  // Some of them may have been answered or have expired in the meantime.
  const deny = () =>
    answering(ids, () =>
      Promise.allSettled(ids.map((id) => call("agents_answer_approval", { id, answer: "deny" }))),
    )
  return (
    <div className="question others" ref={guard}>
      <ul>
        {others.slice(0, mostListedRequests).map((approval) => (
          <li key={approval.id}>
            {titleOf(approval)}: <code>{plain(approval.detail, 80)}</code>
          </li>
        ))}
        {rest > 0 && <li>{counted(rest, "more request")}</li>}
      </ul>
      <button disabled={busy} onClick={() => run(deny)}>
        Deny all {open.length}
      </button>
    </div>
  )
}

/** Tells the user in other windows than the main one that an agent waits for them there. Returns the function that stops
 *  this. */
export function pointToApprovals() {
  /** The requests, with the tab in which the user must sign in for one. */
  const open = new Map<string, string | null>()
  const update = () => {
    if (!open.size) return closeQuestion(id)
    openQuestion({
      id,
      place: "corner",
      show: () => (
        <Question
          title="An AI agent needs your approval"
          state="asks"
          main={{ label: "Show request", act: showFirst }}
        />
      ),
    })
  }
  const showFirst = async () => {
    const [tabId] = open.values()
    if (tabId) await call("session_set_active_tab", { windowId: null, tabId })
    await call("show_main_window")
  }
  const add = (id: string, tabId: string | null) => {
    open.set(id, tabId)
    if (open.size === 1) update()
  }
  const remove = ({ id }: { id: string }) => {
    if (open.delete(id)) update()
  }
  const stops = [
    on("agents://approval-requested", ({ id }) => add(id, null)),
    on("agents://approval-resolved", remove),
    on("agents://sign-in-requested", ({ id, tabId }) => add(id, tabId)),
    on("agents://sign-in-resolved", remove),
  ]
  return () => {
    stops.forEach((stop) => stop())
    closeQuestion(id)
  }
}
