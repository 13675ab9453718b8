import { createPortal } from "react-dom"

import type { SessionEnd } from "../../backend"
import { useQuestions } from "../../ui/questions"
import { clock } from "../../ui/text"
import { storeByPane } from "../../workspace/workspace"
import { EndNotice, type Ending, endings } from "../connecting/EndNotice"
import type { PaneProps } from "../kinds"
import type { Screen } from "./screen"

/** A message from vostel between the lines of a terminal. */
interface Notice {
  /** The element between the lines that contains it. */
  place: HTMLElement
  state: Ending
  at: number
  why: string
  hasNoShell?: boolean
  /** When the terminal was reconnected. */
  again?: number
}

type End = Pick<Notice, "state" | "why" | "hasNoShell">

/** By pane id, oldest first. */
export const useNotices = storeByPane<readonly Notice[]>()

const noticesOf = (pane: string) => useNotices.getState()[pane] ?? []

/** Shows a notice below the lines of a terminal, until it has left the scrollback. */
export function notify(pane: string, screen: Pick<Screen, "lines">, notice: End) {
  const place = screen.lines(() =>
    useNotices.setState(({ [pane]: notices }) =>
      notices ? { [pane]: notices.filter((other) => other.place !== place) } : {},
    ),
  )
  useNotices.setState({ [pane]: [...noticesOf(pane), { ...notice, place, at: Date.now() }] })
}

/** Marks the notices of a terminal as past once it's connected again. They are then shown in one quiet line. */
export const connectedAgain = (pane: string) =>
  useNotices.setState({
    [pane]: noticesOf(pane).map((notice) => (notice.again ? notice : { ...notice, again: Date.now() })),
  })

/** Returns whether the last attempt to connect a terminal failed. */
export const hasFailed = (pane: string) => noticesOf(pane).at(-1)?.state === "failed"

interface NoticesProps extends PaneProps {
  /** Reconnects the terminal. */
  connect: () => unknown
}

/** Shows the notices of a terminal between its lines. */
export function Notices(props: NoticesProps) {
  const notices = useNotices((all) => all[props.tab.id])
  // While a later attempt asks for a password, the notices are about earlier ones.
  const asked = useQuestions(({ questions }) => questions.some(({ id }) => id === props.tab.id))
  return notices?.map((notice, index) =>
    createPortal(
      notice.again || asked ? (
        <p className="notice past">
          {endings[notice.state]} at {clock(notice.at)}
          {notice.again && `, reconnected at ${clock(notice.again)}`}
        </p>
      ) : (
        <Now {...notice} {...props} isLast={index === notices.length - 1} />
      ),
      notice.place,
      String(notice.at),
    ),
  )
}

/** Only the latest notice has buttons, and only while the terminal isn't connected. */
const Now = ({
  state,
  at,
  why,
  hasNoShell,
  tab,
  inUse,
  close,
  connect,
  isLast,
}: Notice & NoticesProps & { isLast: boolean }) => (
  <EndNotice
    {...{ tab, state, why, hasNoShell, inUse }}
    what={`${endings[state]} at ${clock(at)}`}
    connecting={isLast && tab.status === "connecting"}
    {...(isLast && tab.status !== "connected" && { close, connect })}
  />
)

/** Describes how a session ended. Many hosts that only offer files have a shell, which prints this and fails. */
export function describeEnd(end: SessionEnd | null, hasTyped: boolean): End {
  const status = end?.exitStatus ? `The shell exited with status ${end.exitStatus}.` : ""
  const why = end?.why ?? status
  if (end?.lost?.kind === "refusedByHost") return { state: "failed", why, hasNoShell: true }
  if (end?.lost) return { state: "lost", why }
  return { state: "stopped", why, hasNoShell: !!status && !hasTyped }
}
