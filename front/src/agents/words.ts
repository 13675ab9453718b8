import type { Activity, AgentsState, Approval, Levels } from "../backend"
import { clock, counted, isSameDay, plain, shortDay } from "../ui/text"

const files = { none: "no files", read: "reads files", readWrite: "reads and writes files" }

/** "may run 17 commands, asks for all others, reads files" */
export function sayLevels({ commands, rules, files: access, filesAsRoot }: Levels): string {
  const may = {
    ask: "asks for every command",
    allowlist: rules.length
      ? `may run ${counted(rules.length, "command")}, asks for all others`
      : "asks for every command",
    full: "may run any command",
  }[commands]
  return `${may}, ${files[access]}${filesAsRoot && access !== "none" ? ", also as root" : ""}`
}

export const notShared = "not shared, whatever its folder says"

const minute = 60_000
const hour = 60 * minute

/** "14:06", or the day if that was another one. */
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
  listDirectory: "lists ",
  readFile: "reads ",
  writeFile: "writes ",
  terminalOpen: "opens a terminal",
  terminalInput: "types ",
  terminalClose: "closes its terminal",
}

export const sayDeed = ({ kind, detail, asRoot }: Pick<Activity, "kind" | "detail" | "asRoot">) =>
  `${verbs[kind]}${detail}${asRoot ? ", as root" : ""}`

/** A command that ran and failed says more by its status than by having been allowed. */
export const sayOutcome = ({ outcome, exitCode }: Activity) =>
  exitCode && outcome !== "failed" ? `status ${exitCode}` : outcome

/** Why an agent doesn't do something without asking: "no rule of Production allows it". */
export function whyAsked({ kind, hostId, hostName, asRoot, reason }: Approval, state: AgentsState) {
  const share = state.resolved[hostId]
  const host = plain(hostName)
  const governs = share?.folder ? plain(state.folders[share.folder]?.label.name ?? host) : host
  if (reason === "filesNotShared") return `it reads files, and those of ${host} aren’t shared`
  if (share?.unacknowledged) return `${host} is new in ${governs}`
  if (kind === "writeFile") return asRoot ? "it writes as root" : `${governs} doesn’t allow everything`
  if (kind === "terminalInput") return `${governs} doesn’t allow everything`
  return share?.commands === "allowlist"
    ? `no rule of ${governs} allows it`
    : `${governs} asks for every command`
}
