import { type MouseEvent, useLayoutEffect, useRef } from "react"

import { type Approval, call, on } from "../backend"
import { Asked, Question } from "../ui/Question"
import { closeQuestion, openQuestion } from "../ui/questions"
import { surprise } from "../ui/surprise"
import { counted, plain } from "../ui/text"
import { useAction } from "../ui/useAction"
import { ApprovalQuestion, titleOf } from "./ApprovalQuestion"
import { useAgents } from "./store"
import "./Approvals.css"

const id = "agents"
const none: Approval[] = []

/** Shows agents' requests in the corner of the main window, on every page and tab. Returns the function that stops
 *  this. */
export function showApprovals() {
  const update = ({ state }: { state: { approvals: Approval[] } | null }) => {
    if (state?.approvals.length) openQuestion({ id, place: "corner", show: () => <Approvals /> })
    else closeQuestion(id)
  }
  const stop = useAgents.subscribe((now, before) => {
    if (!now.state?.approvals.length !== !before.state?.approvals.length) update(now)
  })
  return () => {
    stop()
    closeQuestion(id)
  }
}

function Approvals() {
  const approvals = useAgents(({ state }) => state?.approvals ?? none)
  const [oldest] = approvals
  const guard = useMoveGuard(approvals.map(({ id }) => id))
  if (!oldest) return null
  return (
    <div className="approvals" {...guard}>
      <Asked key={oldest.id} value={{ question: oldest, takesFocus: false }}>
        <ApprovalQuestion approval={oldest} />
      </Asked>
      {approvals.length > 1 && <Others approvals={approvals} />}
    </div>
  )
}

/** When a request is answered, the next one takes its place. Clicks are ignored for a moment, as they may be meant for
 *  the one before. */
function useMoveGuard(ids: string[]) {
  const before = useRef(ids)
  const moved = useRef(-Infinity)
  useLayoutEffect(() => {
    if (before.current.some((id, index) => ids[index] !== id)) moved.current = performance.now()
    before.current = ids
  })
  const stop = (event: MouseEvent) => {
    if (performance.now() - moved.current > surprise) return
    event.preventDefault()
    event.stopPropagation()
  }
  return { onMouseDownCapture: stop, onClickCapture: stop }
}

/** The most requests to list. More must not cover what the user is doing. */
const most = 3

/** The requests after the first one, in one line each. */
function Others({ approvals }: { approvals: Approval[] }) {
  const { run, busy } = useAction()
  const others = approvals.slice(1)
  const rest = others.length - most
  // Some of them may have been answered or have expired in the meantime.
  const deny = () =>
    Promise.allSettled(approvals.map(({ id }) => call("agents_answer_approval", { id, answer: "deny" })))
  return (
    <div className="question others">
      <ul>
        {others.slice(0, most).map((approval) => (
          <li key={approval.id}>
            {titleOf(approval)}: <code>{plain(approval.detail, 80)}</code>
          </li>
        ))}
        {rest > 0 && <li>{counted(rest, "more request")}</li>}
      </ul>
      <button disabled={busy} onClick={() => run(deny)}>
        Deny all {approvals.length}
      </button>
    </div>
  )
}

/** Tells the user of requests in windows other than the main one. Returns the function that stops this. */
export function pointToApprovals() {
  const open = new Set<string>()
  const update = () => {
    if (!open.size) return closeQuestion(id)
    openQuestion({
      id,
      place: "corner",
      show: () => (
        <Question
          title="An AI agent needs your approval"
          state="asks"
          main={{ label: "Show request", act: () => call("show_main_window") }}
        />
      ),
    })
  }
  const stops = [
    on("agents://approval-requested", ({ id }) => {
      open.add(id)
      if (open.size === 1) update()
    }),
    on("agents://approval-resolved", ({ id }) => {
      if (open.delete(id)) update()
    }),
  ]
  return () => {
    stops.forEach((stop) => stop())
    closeQuestion(id)
  }
}
