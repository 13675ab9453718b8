import { About } from "../ui/About"
import { CreateVault } from "./CreateVault"
import { Recover } from "./Recover"
import { RecoveryWords } from "./RecoveryWords"
import { Unlock } from "./Unlock"
import { type Stage, keptWords, start } from "./store"
import "./Vault.css"

/** All that stands before an open vault. */
export function VaultScreen({ stage }: { stage: Exclude<Stage, { at: "open" }> }) {
  return <main className="vault-screen">{content(stage)}</main>
}

function content(stage: Exclude<Stage, { at: "open" }>) {
  switch (stage.at) {
    case "starting":
      return null
    case "create":
      return <CreateVault />
    case "words":
      return <RecoveryWords words={stage.words} done={(kept) => keptWords(stage.userId, kept)} />
    case "unlock":
      return <Unlock userId={stage.userId} />
    case "recover":
      return <Recover userId={stage.userId} />
    case "broken":
      return (
        <section>
          <p role="alert">{stage.reason}</p>
          <About />
          <div className="form-actions">
            <button onClick={start}>Try again</button>
          </div>
        </section>
      )
  }
}
