import { clock } from "../../ui/text"

const units = ["B", "KB", "MB", "GB", "TB"]

/** "22.7 KB" */
export function sizeText(bytes: number): string {
  let unit = 0
  while (bytes >= 999.95 && unit < units.length - 1) {
    bytes /= 1000
    ++unit
  }
  return `${unit ? bytes.toFixed(1) : bytes} ${units[unit]}`
}

const day = 86_400_000
const months = "Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec".split(" ")

/** "today 13:52", "29 Dec 09:31", "12 Nov", "4 Mar 2024": the older, the less it matters when it was exactly. */
export function changeText(seconds: number, now = Date.now()): string {
  const time = new Date(seconds * 1000)
  const today = new Date(now)
  if (time.toDateString() === today.toDateString()) return `today ${clock(time)}`
  const past = now - time.getTime()
  const date = `${time.getDate()} ${months[time.getMonth()]}`
  if (past >= 0 && past < 7 * day) return `${date} ${clock(time)}`
  const isNear = time.getFullYear() === today.getFullYear() || Math.abs(past) < 180 * day
  return isNear ? date : `${date} ${time.getFullYear()}`
}
