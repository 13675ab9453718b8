import { sizeText, sizeUnits as units } from "../../ui/text"

const unitOf = (bytes: number) =>
  Math.min(units.length - 1, bytes < 1000 ? 0 : Math.floor(Math.log10(bytes) / 3 + 1e-9))
const figure = (bytes: number, unit: number) => {
  const value = bytes / 1000 ** unit
  return unit && value < 100 ? value.toFixed(1) : String(Math.round(value))
}

/** "18.4 of 44.9 MB", or one figure alone: the whole while nothing is done, and what is done of a file that has
 *  grown. */
export function amount(done: number, all: number) {
  if (!done || done > all) return sizeText(done || all)
  const unit = unitOf(all)
  const begun = unitOf(done)
  // What would be "0.0" has a unit of its own.
  const isSmall = done / 1000 ** unit < 0.05
  return `${isSmall ? `${figure(done, begun)} ${units[begun]}` : figure(done, unit)} of ${figure(all, unit)} ${units[unit]}`
}

/** "5 s left" */
export function left(seconds: number) {
  if (seconds < 60) return `${seconds} s left`
  const minutes = Math.round(seconds / 60)
  if (minutes < 60) return `${minutes} min left`
  return minutes < 48 * 60 ? `${Math.floor(minutes / 60)} h ${minutes % 60} min left` : "over 2 days left"
}
