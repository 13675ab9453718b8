import { CreateVault } from "./CreateVault"
import { Recover } from "./Recover"
import { KeyringWait } from "./KeyringWait"
import { LostKey } from "./LostKey"
import { RecoveryWords } from "./RecoveryWords"
import { RemoveVault } from "./RemoveVault"
import { Sheet } from "./Sheet"
import { ChooseVault, Unlock } from "./Unlock"
import { type Stage, enterNewVault, start } from "./store"

/** Everything that is shown before a vault is open. */
export function VaultScreen({ stage }: { stage: Exclude<Stage, { at: "open" }> }) {
  return <main className="start">{content(stage)}</main>
}

function content(stage: Exclude<Stage, { at: "open" }>) {
  switch (stage.at) {
    case "starting":
      return <KeyringWait />
    case "create":
      return <CreateVault />
    case "words":
      return <RecoveryWords {...stage} done={(isSaved) => enterNewVault(stage.userId, isSaved)} />
    case "choose":
      return <ChooseVault />
    case "unlock":
      return <Unlock userId={stage.userId} />
    case "recover":
      return <Recover userId={stage.userId} />
    case "remove":
      return <RemoveVault userId={stage.userId} />
    case "keyless":
      return <LostKey />
    case "broken":
      return (
        <Sheet title="Couldn’t open your vaults" main={{ label: "Try again", act: start }}>
          <p role="alert">{stage.reason}</p>
        </Sheet>
      )
  }
}
