import { counted, sizeText, sizeUnits as units } from "../../ui/text"
import { plainName } from "../../ui/paths"
import type { Load, Row } from "./transferTally"

const unitOf = (bytes: number) =>
  Math.min(units.length - 1, bytes < 1000 ? 0 : Math.floor(Math.log10(bytes) / 3 + 1e-9))
const figure = (bytes: number, unit: number) => {
  const value = bytes / 1000 ** unit
  return unit && value < 100 ? value.toFixed(1) : String(Math.round(value))
}

/** "18.4 of 44.9 MB", or only one number: the total while nothing is done, and the bytes that are done if the file has
 *  grown beyond its total. */
export function amount(done: number, all: number) {
  if (!done || done > all) return sizeText(done || all)
  const unit = unitOf(all)
  const begun = unitOf(done)
  // Amounts that would round to "0.0" get a unit of their own.
  const isSmall = done / 1000 ** unit < 0.05
  return `${isSmall ? `${figure(done, begun)} ${units[begun]}` : figure(done, unit)} of ${figure(all, unit)} ${units[unit]}`
}

/** What has been copied in the end, without skipped files: "12 files, 3.4 MB", or "5 of 12 files, 1.2 of 3.4 MB" if the
 *  user has stopped it. */
export function copiedOf({ state, items, files, jobs, skipped, copied, bytes, skippedBytes }: Load) {
  const [all, size] = [files - skipped, bytes - skippedBytes]
  const isStopped = state === "stopped"
  const hasFolders = items > 1 && items !== files
  const count = isStopped
    ? `${jobs.completed - skipped} of ${counted(all, "file")}`
    : hasFolders
      ? counted(items, "item")
      : counted(all, "file")
  const sizes = isStopped ? amount(copied - skippedBytes, size) : sizeText(size)
  return files > 1 || hasFolders ? `${count}, ${sizes}` : sizes
}

/** What couldn't be copied: "lamp.webp", or "312 of 8000 files". */
export function failedOf({ load: { files, jobs }, failures }: Row) {
  const [failure] = failures.values()
  return jobs.failed > 1 ? `${jobs.failed} of ${counted(files, "file")}` : plainName(failure?.name ?? "")
}

/** "5 s left" */
export function left(seconds: number) {
  if (seconds < 60) return `${seconds} s left`
  const minutes = Math.round(seconds / 60)
  if (minutes < 60) return `${minutes} min left`
  return minutes < 48 * 60 ? `${Math.floor(minutes / 60)} h ${minutes % 60} min left` : "over 2 days left"
}
