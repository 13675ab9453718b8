/** Makes text from a host, a file or another person safe to display: without control characters and characters that
 *  change the text direction, and with a limited length. */
export function plain(text: string, most = 200): string {
  const clean = text
    .slice(0, most * 4)
    .replace(/[\p{Cc}\p{Zl}\p{Zp}\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]+/gu, " ")
    .trim()
  const signs = [...clean]
  return signs.length > most ? `${signs.slice(0, most - 1).join("")}…` : clean
}

/** Does the same with a text of several lines. */
export const plainLines = (text: string, most: number) =>
  text
    .slice(0, most)
    .split(/\r?\n/)
    .map((line) => plain(line, most))
    .join("\n")

/** Returns a text as searches compare it: in lower case, with accents stored in one way, and with one i for all that
 *  Turkish has. */
export const folded = (text: string) =>
  text
    .normalize("NFC")
    .toLowerCase()
    .replace(/i\u0307|ı/g, "i")

/** The user's language. Without one, capitals would come before all other letters. */
const language = new Intl.Collator().resolvedOptions().locale.replace("-u-va-posix", "")

/** Sorts names: "log.9" before "log.10", and "Äpfel" before "zebra". */
export const byName = new Intl.Collator(language, { numeric: true, sensitivity: "base" }).compare

const besideReason =
  /^((Failed to (connect( to SSH server)?|(open|create) SFTP session|request SFTP subsystem)|sftp-server did not start cleanly|SSH error|Invalid input|Connection failed): )+| \[[\da-f-]{36}\]$/g

/** Returns the reason for a failed connection. The back end's messages begin with what has failed, which the page
 *  already shows, and may end with the id of a deleted jump host. */
export const reasonOf = (error: string) => plain(error.replace(besideReason, ""), 1000)

const context = /^((Failed to [^:]+|(IO|SSH|Internal) error|Invalid input): )+/

/** Returns why something failed. The back end's messages begin with all that has failed because of it: "Failed to read
 *  file: Invalid input: File is not valid UTF-8 text." */
export const withoutContext = (reason: unknown) => String(reason).replace(context, "")

/** Returns what failed and why, without what is between them: "Couldn’t delete: Permission denied" */
export function inBrief(reason: unknown): string {
  const [, what] = /^Failed to ([^:]+): /.exec(String(reason)) ?? []
  return (what ? `Couldn’t ${what}: ` : "") + withoutContext(reason)
}

const units = [
  ["m", 60],
  ["h", 3600],
  ["d", 86_400],
  ["mo", 2_592_000],
  ["y", 31_536_000],
] as const

/** "12m ago" */
export function ago(time: number, now = Date.now()): string {
  const seconds = (now - time) / 1000
  const unit = units.findLast(([, length]) => seconds >= length)
  return unit ? `${Math.floor(seconds / unit[1])}${unit[0]} ago` : "just now"
}

/** "14:02". File lists show it in every row, and the functions that follow a language take 50 KB for each call. */
export const clock = (time: number | Date) => new Date(time).toTimeString().slice(0, 5)

const day = 86_400_000

export const isSameDay = (time: number, other: number) =>
  new Date(time).toDateString() === new Date(other).toDateString()

/** "today at 14:02", "yesterday at 14:02", "March 4 at 14:02" */
export function moment(time: number, now = Date.now()): string {
  const then = new Date(time)
  const sameYear = then.getFullYear() === new Date(now).getFullYear()
  const date = then.toLocaleDateString("en-US", {
    day: "numeric",
    month: "long",
    ...(!sameYear && { year: "numeric" }),
  })
  const named = isSameDay(time, now) ? "today" : isSameDay(time, now - day) ? "yesterday" : date
  return `${named} at ${clock(then)}`
}

/** "2027-03-04 09:31:00". The Swedish locale writes dates in ISO order. */
export const exactTime = (time: number) => new Date(time).toLocaleString("sv")

const months = "Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec".split(" ")

/** "Dec 29" */
export function shortDay(time: number): string {
  const then = new Date(time)
  return `${months[then.getMonth()]} ${then.getDate()}`
}

/** For columns: "today 13:52", "Dec 29 09:31", "Nov 12", "Mar 4, 2024". The exact time matters less for older dates. */
export function shortMoment(time: number, now = Date.now()): string {
  const then = new Date(time)
  const today = new Date(now)
  if (isSameDay(time, now)) return `today ${clock(then)}`
  const past = now - time
  const date = shortDay(time)
  if (past >= 0 && past < 7 * day) return `${date} ${clock(then)}`
  const isNear = then.getFullYear() === today.getFullYear() || Math.abs(past) < 180 * day
  return isNear ? date : `${date}, ${then.getFullYear()}`
}

export const sizeUnits = ["B", "KB", "MB", "GB", "TB"]

/** "22.7 KB" */
export function sizeText(bytes: number): string {
  let unit = 0
  while (bytes >= 999.95 && unit < sizeUnits.length - 1) {
    bytes /= 1000
    ++unit
  }
  return `${unit ? bytes.toFixed(1) : bytes} ${sizeUnits[unit]}`
}

export const counted = (count: number, one: string, many = `${one}s`) =>
  `${count} ${count === 1 ? one : many}`

const list = new Intl.ListFormat("en-GB")

/** "2 terminals, 1 forward and 3 transfers". Leaves out what there is none of. */
export const countedAll = (...things: [count: number, one: string][]) =>
  list.format(things.flatMap(([count, one]) => (count ? counted(count, one) : [])))

/** "db-1, db-2 and 4 more" */
export function firstOf(names: readonly string[], most = 6): string {
  const first = names.slice(0, most).map((name) => plain(name, 60))
  const rest = names.length - first.length
  return first.join(", ") + (rest ? ` and ${rest} more` : "")
}
