import { Choice } from "../../ui/Form"
import { Question } from "../../ui/Question"
import { closeQuestion, openQuestion } from "../../ui/questions"
import { plain } from "../../ui/text"
import { useAnswer } from "../../ui/useAnswer"
import { editHost } from "../../vault/home"
import { distinctName } from "../../vault/hosts/distinctName"
import { type Host, useHosts } from "../../vault/hosts/store"
import { labels, useKeys } from "../../vault/keys/store"
import { type ConnectAs, asSaved } from "./connectAs"
import { ForAgent } from "./ForAgent"
import { jumpHostsOf } from "../../vault/hosts/route"

interface ConnectAsProps {
  pane: string
  hostId: string
  /** The choice made earlier for this connection. */
  chosen: ConnectAs
  /** Whether to offer the setting for the session log, which only terminals have. */
  isTerminal?: boolean
  connect: (chosen: ConnectAs) => unknown
  close: () => unknown
  /** Why the question opens, if the user didn't open it. */
  why?: string
}

const logChoices = { "": "As in Settings", on: "On", off: "Off" }

/** Asks which identity to use for one connection, on the host and each of its jump hosts. */
export function ConnectAsQuestion(props: ConnectAsProps) {
  const { pane, hostId, chosen, isTerminal, connect, close, why } = props
  const hosts = useHosts(({ hosts }) => hosts)
  const offered = useKeys(({ identities }) => identities)
  // Identities that were deleted since must not be used again.
  const [identities, setIdentities] = useAnswer<ConnectAs["identities"]>("identities", () =>
    Object.fromEntries(Object.entries(chosen.identities).filter(([, identity]) => offered.has(identity))),
  )
  const [log, setLog] = useAnswer<keyof typeof logChoices>("log", chosen.sessionLog ?? "")

  const way = [hostId, ...jumpHostsOf(hostId, hosts)].flatMap((id) => hosts.get(id) ?? [])
  const choose = (host: string, identity: string) =>
    setIdentities(({ [host]: _before, ...others }) => (identity ? { ...others, [host]: identity } : others))
  const act = () => {
    const open = way.find(({ id, authType }) => authType === "none" && !identities[id])
    if (open) throw `Choose an identity for ${plain(open.name)}.`
    return connect({ identities, ...(log && { sessionLog: log }) })
  }
  return (
    <Question
      title={`Connect to ${distinctName(hostId) ?? "host"}`}
      cameByItself={!!why}
      main={{ label: "Connect", act }}
      others={[{ label: "Cancel", keys: "Escape", act: close }]}
      apart={why ? { label: "Edit host", act: () => editHost(hostId) } : undefined}
    >
      <ForAgent pane={pane} />
      {why && <p className="quiet">{why}</p>}
      {way.map((host) => (
        <Choice
          key={host.id}
          label={host.id === hostId ? "Identity" : `Via ${plain(host.name)}`}
          value={identities[host.id] ?? ""}
          options={[["", ownWay(host)], ...labels(offered)]}
          choose={(identity) => choose(host.id, identity)}
        />
      ))}
      {!offered.size && <p className="quiet">To sign in as someone else, create an identity under Keys.</p>}
      {isTerminal && <Choice label="Session log" value={log} options={logChoices} choose={setLog} />}
    </Question>
  )
}

const ownWay = ({ authType }: Host) => (authType === "none" ? "None" : "Saved with the host")

/** Asks which identities to use on a host before its terminal opens. */
export const openHostAs = (hostId: string, open: (hostId: string, chosen: ConnectAs) => unknown) =>
  askConnectAs({
    hostId,
    place: "page",
    chosen: asSaved,
    isTerminal: true,
    connect: (chosen) => open(hostId, chosen),
  })

/** Asks which identities to use, then connects. `place` is where the question appears: see `OpenQuestion`. */
export function askConnectAs(props: Omit<ConnectAsProps, "pane" | "close"> & { place: string }) {
  const { place, connect, ...rest } = props
  const id = `${place}-connect-as`
  const close = () => closeQuestion(id)
  const closing = async (chosen: ConnectAs) => {
    close()
    await connect(chosen)
  }
  openQuestion({
    id,
    place,
    show: () => <ConnectAsQuestion {...{ ...rest, pane: place, close }} connect={closing} />,
  })
}
