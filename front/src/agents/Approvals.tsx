import { type MouseEvent, useLayoutEffect, useRef } from "react"

import { type Approval, call, on } from "../backend"
import { Asked, Question } from "../ui/Question"
import { closeQuestion, openQuestion } from "../ui/questions"
import { surprise } from "../ui/surprise"
import { counted } from "../ui/text"
import { useAction } from "../ui/useAction"
import { ApprovalQuestion } from "./ApprovalQuestion"
import { useAgents } from "./store"
import "./Approvals.css"

const id = "agents"
const none: Approval[] = []

/** Shows what agents ask, in the corner of the main window, whatever else that shows. */
export function showApprovals() {
  const look = ({ state }: { state: { approvals: Approval[] } | null }) => {
    if (state?.approvals.length) openQuestion({ id, place: "corner", show: () => <Approvals /> })
    else closeQuestion(id)
  }
  const stop = useAgents.subscribe((now, before) => {
    if (!now.state?.approvals.length !== !before.state?.approvals.length) look(now)
  })
  return () => {
    stop()
    closeQuestion(id)
  }
}

/** An agent that asks for more than this at once mustn't bury what its user does. */
const most = 2

function Approvals() {
  const approvals = useAgents(({ state }) => state?.approvals ?? none)
  const shown = approvals.slice(0, most)
  const guard = useMoveGuard(shown.map(({ id }) => id))
  return (
    <div className="approvals" {...guard}>
      {shown.map((approval) => (
        <Asked key={approval.id} value={approval}>
          <ApprovalQuestion approval={approval} />
        </Asked>
      ))}
      {approvals.length > most && <More approvals={approvals} />}
    </div>
  )
}

/** When a question goes, the next one takes its place. A click that was meant for the first mustn't answer it. */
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

function More({ approvals }: { approvals: Approval[] }) {
  const { run, busy } = useAction()
  // Some may have been answered or run out by now.
  const deny = () =>
    Promise.allSettled(approvals.map(({ id }) => call("agents_answer_approval", { id, answer: "deny" })))
  return (
    <div className="question more">
      <span>{counted(approvals.length - most, "more request")}</span>
      <button disabled={busy} onClick={() => run(deny)}>
        Deny all {approvals.length}
      </button>
    </div>
  )
}

/** In all windows but the main one: says that there is something to answer. */
export function pointToApprovals() {
  const open = new Set<string>()
  const look = () => {
    if (!open.size) return closeQuestion(id)
    openQuestion({
      id,
      place: "corner",
      show: () => (
        <Question
          title="An AI agent needs your approval"
          state="asks"
          here={false}
          main={{ label: "Show request", act: () => call("show_main_window") }}
        />
      ),
    })
  }
  const stops = [
    on("agents://approval-requested", ({ id }) => {
      open.add(id)
      if (open.size === 1) look()
    }),
    on("agents://approval-resolved", ({ id }) => {
      if (open.delete(id)) look()
    }),
  ]
  return () => {
    stops.forEach((stop) => stop())
    closeQuestion(id)
  }
}
