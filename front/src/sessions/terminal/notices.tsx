import { createPortal } from "react-dom"
import { create } from "zustand"

import type { SessionEnd } from "../../backend"
import type { StateName } from "../../ui/State"
import { clock } from "../../ui/text"
import { EndNotice } from "../connecting/EndNotice"
import type { PaneProps } from "../kinds"
import { connect } from "./terminals"

/** Something that vostel says in a terminal, in lines of their own. */
interface Notice {
  /** Its place among the lines. */
  place: HTMLElement
  state: StateName
  /** As in "Lost", with the time when it happened. */
  what: string
  at: number
  why: string
  /** When the terminal was connected again. */
  again?: number
}

/** By the panes' ids, in the order in which they were said. */
export const useNotices = create<Record<string, readonly Notice[]>>(() => ({}))

const noticesOf = (pane: string) => useNotices.getState()[pane] ?? []

export const notify = (pane: string, notice: Omit<Notice, "at">) =>
  useNotices.setState({ [pane]: [...noticesOf(pane), { ...notice, at: Date.now() }] })

/** What was lost is there again: the last notice becomes quiet. */
export const connectedAgain = (pane: string) =>
  useNotices.setState({
    [pane]: noticesOf(pane).map((notice) => (notice.again ? notice : { ...notice, again: Date.now() })),
  })

/** Shows the notices of a terminal in its lines. */
export function Notices(props: PaneProps) {
  const notices = useNotices((all) => all[props.tab.id])
  return notices?.map((notice, index) =>
    createPortal(
      notice.again ? (
        <p className="notice past">
          {notice.what} at {clock(notice.at)}, reconnected at {clock(notice.again)}
        </p>
      ) : (
        <Now {...notice} {...props} isLast={index === notices.length - 1} />
      ),
      notice.place,
      String(index),
    ),
  )
}

/** Only the last one can be answered, and only where no session goes on. */
const Now = ({
  state,
  what,
  at,
  why,
  tab,
  inUse,
  close,
  isLast,
}: Notice & PaneProps & { isLast: boolean }) => (
  <EndNotice
    {...{ tab, state, why, inUse }}
    what={`${what} at ${clock(at)}`}
    connecting={isLast && tab.status === "connecting"}
    {...(isLast && tab.status !== "connected" && { close, connect: () => connect(tab.id) })}
  />
)

/** How a session ended, in words. */
export function describeEnd(end: SessionEnd | null): Pick<Notice, "state" | "what" | "why"> {
  const status = end?.exitStatus ? `The shell exited with status ${end.exitStatus}.` : ""
  const why = end?.why ?? status
  if (end?.lost?.kind === "refusedByHost") return { state: "failed", what: "Connection failed", why }
  if (end?.lost) return { state: "lost", what: "Disconnected", why }
  return { state: "stopped", what: "Session ended", why }
}
