import type { Activity, AgentsState, Approval, Levels } from "../backend"
import { clock, counted, isSameDay, plain, shortDay } from "../ui/text"

const files = { none: "no files", read: "reads files", readWrite: "reads and writes files" }

/** "runs 17 commands without asking, reads files" */
export function sayLevels({ commands, rules, files: access, filesAsRoot }: Levels): string {
  const may = {
    ask: "asks before every command",
    allowlist: rules.length
      ? `runs ${counted(rules.length, "command")} without asking`
      : "asks before every command",
    full: "runs any command without asking",
  }[commands]
  return `${may}, ${files[access]}${filesAsRoot && access !== "none" ? ", including as root" : ""}`
}

export const notShared = "not shared, even though its folder is"

const minute = 60_000
const hour = 60 * minute

/** "14:06", or the date if it wasn't today */
export const clockOrDay = (time: number, now = Date.now()) =>
  isSameDay(time, now) ? clock(time) : shortDay(time)

/** "used 2 minutes ago" */
export function sayUse(time: number | undefined, now = Date.now()): string {
  if (!time) return "never used"
  const past = now - time
  if (past < minute) return "used just now"
  if (past < hour) return `used ${counted(Math.floor(past / minute), "minute")} ago`
  const when = clockOrDay(time, now)
  return when.includes(":") ? `used at ${when}` : `used on ${when}`
}

const verbs: Record<Activity["kind"], string> = {
  command: "",
  listDirectory: "list ",
  readFile: "read ",
  writeFile: "write ",
  terminalOpen: "open terminal",
  terminalInput: "type ",
  terminalClose: "close terminal",
}

export const sayDeed = ({ kind, detail, asRoot }: Pick<Activity, "kind" | "detail" | "asRoot">) =>
  `${verbs[kind]}${detail}${asRoot ? ", as root" : ""}`

/** For a command that has failed, the exit status matters more than that it was allowed. */
export const sayOutcome = ({ outcome, exitCode, cancelled }: Activity) =>
  cancelled ? "cancelled" : exitCode && outcome !== "failed" ? `exit ${exitCode}` : outcome

const decisions: Record<Activity["outcome"], string> = {
  allowed: "allowed without asking",
  approved: "approved by you",
  denied: "denied",
  refused: "refused by vostel",
  failed: "failed",
}

/** The same with who decided it: "approved by you, exit 1". */
export const explainOutcome = ({ outcome, exitCode, cancelled }: Activity) =>
  cancelled ? "cancelled by the agent" : decisions[outcome] + (exitCode ? `, exit ${exitCode}` : "")

/** The class of what `sayOutcome` returns. A command that has failed isn't shown like one that was approved. */
export const toneOf = ({ outcome, exitCode, cancelled }: Activity) =>
  cancelled || (exitCode && outcome === "approved") ? "allowed" : outcome

/** Returns why an agent needs approval: "no rule in Production allows it". */
export function whyAsked({ kind, hostId, hostName, asRoot, reason }: Approval, state: AgentsState) {
  const share = state.resolved[hostId]
  const host = plain(hostName)
  const governs = share?.folder ? plain(state.folders[share.folder]?.label.name ?? host) : host
  if (kind === "hostKey") return "the host’s key isn’t verified yet"
  if (reason === "filesNotShared") return `files on ${host} aren’t shared`
  if (reason === "mayReadTyping") return "it may read passwords from terminals or running programs"
  if (reason === "tooLongToLog") return "it’s too long for the activity log"
  if (share?.moved) return `${host} has changed since you shared it`
  if (share?.unacknowledged) return `${host} is new in ${governs} and not confirmed yet`
  if (kind === "writeFile") return asRoot ? "it writes as root" : `${governs} requires approval for this`
  if (kind === "terminalInput") return `${governs} requires approval for this`
  return share?.commands === "allowlist"
    ? `no rule in ${governs} allows it`
    : `${governs} asks before every command`
}
