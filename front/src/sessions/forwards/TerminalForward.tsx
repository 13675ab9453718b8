import type { ForwardSpec, SessionTab } from "../../backend"
import { Question } from "../../ui/Question"
import { closeQuestion, openQuestion } from "../../ui/questions"
import { reasonOf } from "../../ui/text"
import { useDraft } from "../../ui/useDraft"
import { tabNow } from "../../workspace/workspace"
import { connectAsOf } from "../connecting/connectAs"
import { ForwardFields, useTakenPorts } from "./ForwardFields"
import { blankForward, specOf } from "./draft"
import { forwardsOf, keepForwards } from "./ofTerminals"
import { start } from "./start"
import { useForwards } from "./store"

interface TerminalForwardProps {
  tab: SessionTab
  close: () => void
}

const startIn = (tab: SessionTab, forwards: ForwardSpec[]) =>
  start({
    hostId: tab.hostId!,
    forwards,
    sessionId: tab.sshSessionId!,
    place: tab.id,
    chosen: connectAsOf(tab),
  })

/** Adds a forward that ends with its terminal, and isn't saved with the host. */
function TerminalForward({ tab, close }: TerminalForwardProps) {
  const { id, title, hostId } = tab
  const { draft, change } = useDraft(blankForward)
  const taken = useTakenPorts()
  const running = useForwards(({ tunnels }) => tunnels.find((tunnel) => tunnel.hostId === hostId)?.forwards)

  const begin = async () => {
    const spec = specOf(draft, crypto.randomUUID(), taken, running ?? [])
    const [failed] = await startIn(tab, [spec])
    if (failed) throw failed.message
    await keepForwards(id, [...forwardsOf(tabNow(id)!), spec])
    close()
  }
  return (
    <Question
      title={`Forward a port from ${title}`}
      main={{ label: "Start", act: begin }}
      others={[{ label: "Cancel", keys: "Escape", act: close }]}
    >
      <p className="quiet">It stops when this terminal closes.</p>
      <ForwardFields value={draft} change={change} hostName={title} />
    </Question>
  )
}

/** Asks which port of a terminal's host to forward. */
export function forwardPort(tab: SessionTab) {
  const id = `${tab.id}-forward`
  const close = () => closeQuestion(id)
  openQuestion({
    id,
    place: tab.id,
    show: () => <TerminalForward tab={tab} close={close} />,
  })
}

/** Starts the forwards of a terminal again once it has reconnected. Programs may depend on them, so the user is told if
 *  that fails. */
export async function resumeForwards(pane: string) {
  const id = `${pane}-resume`
  const close = () => closeQuestion(id)
  close()
  const tab = tabNow(pane)
  if (!tab?.metadata.forwards) return
  const forwards = forwardsOf(tab)
  const failed = await startIn(tab, forwards).catch((reason) =>
    forwards.map((forward) => ({ ...forward, message: String(reason) })),
  )
  if (!failed.length || tabNow(pane)?.sshSessionId !== tab.sshSessionId) return
  const ports = failed.map(({ localPort }) => localPort).join(", ")
  openQuestion({
    id,
    place: "corner",
    show: () => (
      <Question
        title={
          failed.length > 1
            ? `Ports ${ports} are no longer forwarded`
            : `Port ${ports} is no longer forwarded`
        }
        state="failed"
        cameByItself
        main={{ label: "Retry", act: () => resumeForwards(pane) }}
        others={[{ label: "Close", keys: "Escape", act: close }]}
      >
        <p className="quiet">{reasonOf(failed[0]!.message)}</p>
      </Question>
    ),
  })
}
