/** Text that a host, a file or another person gave, for a place where it mustn't do anything but stand there: without
 *  controls and without signs that turn the direction of what follows, and not endless. */
export function plain(text: string, most = 200): string {
  const clean = text
    .slice(0, most * 4)
    .replace(/[\p{Cc}\p{Zl}\p{Zp}\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]+/gu, " ")
    .trim()
  const signs = [...clean]
  return signs.length > most ? `${signs.slice(0, most - 1).join("")}…` : clean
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

/** "14:02" */
export const clock = (time: number | Date) =>
  new Date(time).toLocaleTimeString("en-GB", { hour: "2-digit", minute: "2-digit" })

const day = 86_400_000

/** "today 14:02", "yesterday 14:02", "4 March 14:02" */
export function moment(time: number, now = Date.now()): string {
  const then = new Date(time)
  const isDay = (other: number) => then.toDateString() === new Date(other).toDateString()
  const sameYear = then.getFullYear() === new Date(now).getFullYear()
  const date = then.toLocaleDateString("en-GB", {
    day: "numeric",
    month: "long",
    ...(!sameYear && { year: "numeric" }),
  })
  return `${isDay(now) ? "today" : isDay(now - day) ? "yesterday" : date} ${clock(then)}`
}

export const counted = (count: number, one: string, many = `${one}s`) =>
  `${count} ${count === 1 ? one : many}`
