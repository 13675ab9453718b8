import type { JumpProgress } from "../../backend"
import { Check, Group } from "../../ui/Form"
import { Question } from "../../ui/Question"
import { useAnswer } from "../../ui/useAnswer"
import { editHost } from "../../vault/home"
import { useHosts } from "../../vault/hosts/store"
import { useKeys } from "../../vault/keys/store"
import { ForAgent } from "./ForAgent"
import { Way, sayFor } from "./Way"
import { type Secret, giveSecret, replacesSaved } from "./secrets"

interface SignInProps {
  pane: string
  secret: Secret
  steps: readonly JumpProgress[]
  /** What the host responded to the password that was sent. */
  message: string | undefined
  /** What it said before, which may not be the reason. */
  notice: string | undefined
  connect: () => unknown
  giveUp: () => void
}

const refusals = {
  stored: "The host rejected the saved password.",
  typed: "The host rejected this password.",
}
/** What Enter says at first if no password was typed: a host may lock the account after a few attempts. */
const untyped = {
  missing: "Enter the password, or connect again if it’s empty.",
  stored: "Enter another password, or connect again to retry the saved one.",
  typed: "Enter the password.",
}
const dots = (length: number) => "•".repeat(Math.min(length, 32))

/** Asks for a password, passphrase or code that isn't in the vault, or that was rejected. */
export function SignIn({ pane, secret, steps, message, notice, connect, giveUp }: SignInProps) {
  useHosts()
  useKeys() // the title names what they contain
  const { what, whose, length, host, rejected, canSave } = secret
  const [typed, setTyped] = useAnswer<string | null>("typed", null)
  const [keep, setKeep] = useAnswer("keep", () => replacesSaved(secret))
  const [isSure, makeSure] = useAnswer("sure", false)
  const said = message ?? notice

  const signIn = async () => {
    if (what === "Code" && !typed) throw "Enter the code."
    // A password that was saved while the question was open hasn't been sent yet.
    const isUntyped = what === "Password" && !typed && (rejected || !length)
    if (isUntyped && !isSure) {
      makeSure(true)
      throw untyped[rejected ?? "missing"]
    }
    await giveSecret(secret, typed || (isUntyped && !rejected ? "" : null), keep)
    await connect()
  }
  return (
    <Question
      title={`${what} for ${whose}`}
      state="asks"
      cameByItself
      main={{ label: "Connect", act: signIn }}
      others={[{ label: "Cancel", keys: "Escape", act: giveUp }]}
      apart={{ label: "Edit host", act: () => editHost(host.id) }}
    >
      <ForAgent pane={pane} />
      <Way steps={steps} />
      {said && (
        <p {...(message || rejected ? { role: "alert" } : { className: "said" })}>
          {sayFor(host.name, said)}
        </p>
      )}
      {rejected && !message && (
        <p role="alert">{what === "Code" ? "The host requires a new code." : refusals[rejected]}</p>
      )}
      <Group label={what}>
        <input
          type="password"
          aria-label={what}
          value={typed ?? dots(length)}
          onFocus={(event) => event.target.select()}
          onChange={(event) => setTyped(event.target.value.replaceAll("•", ""))}
        />
        {canSave && <Check label="Save in vault" checked={keep} change={setKeep} />}
      </Group>
    </Question>
  )
}
