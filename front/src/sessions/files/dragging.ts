import { call, on } from "../../backend"
import { rowId } from "../../ui/List"
import { followPointer, isDrag } from "../../ui/pointer"
import { areaOf, useDrag } from "../../workspace/dropArea"
import type { Area } from "../../workspace/placement"
import { type Load, copyTo } from "./acts"
import { type SideName, listsOf } from "./lists"

interface Target {
  pane: string
  side: SideName
  /** A folder that the pointer is on, if it isn't the shown one. */
  path?: string
  area: Area
}

/** Where something would go that is dropped at a point of the window. */
function targetAt(x: number, y: number): Target | null {
  const place = document.elementFromPoint(x, y)
  const side = place?.closest<HTMLElement>("[data-side]")?.dataset.side as SideName | undefined
  const pane = place?.closest<HTMLElement>("[data-pane]")?.dataset.pane
  if (!side || !pane) return null
  const row = place!.closest("[role=option]")
  const folder = listsOf(pane)[side]
  const entry = row && folder.rows().find(({ name }) => row.id === rowId(`${pane}-${side}`, name))
  if (entry?.isDir) return { pane, side, path: entry.path, area: areaOf(row!) }
  return { pane, side, area: areaOf(place!.closest("[data-side]")!.querySelector(".list")!) }
}

const showTarget = (target: Target | null) => useDrag.setState({ area: target?.area ?? null })

/** Follows a press on a row. What is chosen there goes where it's dropped; `click` is for who drags nothing. */
export function dragFrom(press: globalThis.MouseEvent, pane: string, side: SideName, click: () => unknown) {
  let load: Load | null = null
  let target: Target | null = null

  const move = (event: MouseEvent) => {
    if (!load && !isDrag(press, event)) return
    load ??= { pane, side, entries: listsOf(pane)[side].targets() }
    const found = targetAt(event.clientX, event.clientY)
    target = found?.side === side ? null : found
    showTarget(target)
  }
  const release = () => {
    showTarget(null)
    if (!load) click()
    else if (target) copyTo(load, target.pane, target.side, target.path)
  }
  followPointer({ move, release, giveUp: () => showTarget(null) })
}

/** In milliseconds: what belongs to one drop comes within so long. */
const together = 1000

/** Takes files of other programs that are dropped on a list of a host's files. Where they were dropped and which they
 *  are comes in two pieces, in any order. */
export function hearDrops() {
  const end = new AbortController()
  const { signal } = end
  let target: Target | null | undefined
  let paths: string[] | undefined
  const forget = () => (target = paths = undefined)
  const take = async () => {
    setTimeout(forget, together)
    if (target === undefined || !paths) return
    const [to, from] = [target, paths]
    forget()
    if (to?.side !== "there") return
    const entries = await Promise.all(from.map((path) => call("local_get_path_info", { path })))
    await copyTo(
      { pane: to.pane, side: "here", entries: entries.filter((entry) => !!entry) },
      to.pane,
      "there",
      to.path,
    )
  }

  const hover = (event: DragEvent) => {
    if (!event.dataTransfer?.types.includes("text/uri-list")) return
    const found = targetAt(event.clientX, event.clientY)
    showTarget(found?.side === "there" ? found : null)
    if (found?.side === "there") event.preventDefault()
  }
  const drop = (event: DragEvent) => {
    event.preventDefault()
    showTarget(null)
    target = targetAt(event.clientX, event.clientY)
    take()
  }
  window.addEventListener("dragover", hover, { signal })
  window.addEventListener("dragleave", (event) => event.relatedTarget || showTarget(null), { signal })
  window.addEventListener("drop", drop, { signal })
  const stop = on("files-dropped", (dropped) => {
    paths = dropped
    take()
  })
  return () => {
    end.abort()
    stop()
  }
}
