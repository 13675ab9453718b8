import type { SessionTab } from "../../backend"
import { Question } from "../../ui/Question"
import { closeQuestion, openQuestion } from "../../ui/questions"
import { useDraft } from "../../ui/useDraft"
import { connectAsOf } from "../connecting/connectAs"
import { ForwardFields, useTakenPorts } from "./ForwardFields"
import { blankForward, specOf } from "./draft"
import { start } from "./start"
import { useForwards } from "./store"

interface TerminalForwardProps {
  tab: SessionTab
  close: () => void
}

/** Adds a forward that ends with its terminal, and isn't saved with the host. */
function TerminalForward({ tab, close }: TerminalForwardProps) {
  const { id, title, hostId, sshSessionId } = tab
  const { draft, change } = useDraft(blankForward)
  const taken = useTakenPorts()
  const running = useForwards(({ tunnels }) => tunnels.find((tunnel) => tunnel.hostId === hostId)?.forwards)

  const begin = async () => {
    const spec = specOf(draft, crypto.randomUUID(), taken, running ?? [])
    const [failed] = await start({
      hostId: hostId!,
      forwards: [spec],
      sessionId: sshSessionId!,
      place: id,
      chosen: connectAsOf(tab),
    })
    if (failed) throw failed.message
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
