import { SecurityKeyWish } from "../../vault/keys/SecurityKeyWish"
import { useAction } from "../../ui/useAction"
import { HostKey } from "./HostKey"
import { type Phase, type Tab, cancelConnecting } from "./sessions"

type Progress = Extract<Phase, { at: "connecting" }>

const stages = { connecting: "connecting", verified: "host key checked", signedIn: "signed in" }

/** The way to the host: each one on it, how far it is, and what it asks. */
export function Connecting({ tab, phase }: { tab: Tab; phase: Progress }) {
  const cancel = useAction(() => cancelConnecting(tab))
  if (phase.question) return <HostKey id={tab.id} question={phase.question} />

  const hosts = new Map(phase.steps.map((step) => [step.hostId, step]))
  return (
    <section
      className={`connecting ${phase.wish ? "asks" : ""}`}
      aria-live="polite"
      onKeyDown={(event) => event.key === "Escape" && cancel.run()}
    >
      <h1>Connecting to {tab.name}</h1>
      {hosts.size > 0 && (
        <ol>
          {[...hosts.values()].map(({ hostId, hostName, hop, stage }) => (
            <li key={hostId} data-stage={stage}>
              {hostName}
              <small>
                {hop && `jump host ${hop.index} of ${hop.count}, `}
                {stages[stage]}
              </small>
            </li>
          ))}
        </ol>
      )}
      {phase.wish && <SecurityKeyWish wish={phase.wish} />}
      {cancel.error && <p role="alert">{cancel.error}</p>}
      <div className="form-actions">
        <button autoFocus onClick={() => cancel.run()}>
          Cancel
        </button>
      </div>
    </section>
  )
}
