import type { HostMessage, JumpProgress } from "../../backend"
import { State } from "../../ui/State"
import { plain } from "../../ui/text"

const stages = {
  connecting: { state: "running", word: "connecting" },
  verified: { state: "running", word: "host key verified" },
  signedIn: { state: "done", word: "signed in" },
} as const

/** Quotes what a host says to the user. */
export const sayFor = (hostName: string, message: string) =>
  `${plain(hostName, 60)} says: “${plain(message, 1000)}”`

export const Messages = ({ messages }: { messages: readonly HostMessage[] }) =>
  messages.map(({ hostName, message }, index) => (
    <p key={index} className="said">
      {sayFor(hostName, message)}
    </p>
  ))

/** Lists the hosts of a connection, jump hosts first, with the progress of each. */
export function Way({ steps }: { steps: readonly JumpProgress[] }) {
  const latest = new Map(steps.map((step) => [step.hostId, step]))
  if (!latest.size) return null
  return (
    <ol className="way">
      {[...latest.values()].map(({ hostId, hostName, hop, stage }) => (
        <li key={hostId}>
          <State is={stages[stage].state} />
          {plain(hostName)}
          <small>
            {hop && "jump host, "}
            {stages[stage].word}
          </small>
        </li>
      ))}
    </ol>
  )
}
