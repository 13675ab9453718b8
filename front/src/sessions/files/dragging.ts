import { type Carried, call, on } from "../../backend"
import { rowId } from "../../ui/List"
import { followPointer, isDrag } from "../../ui/pointer"
import { areaOf, isCovered, useDrag } from "../../workspace/dropArea"
import type { Area } from "../../workspace/placement"
import { copyTo } from "./copying"
import { type SideName, listsOf } from "./lists"
import { moveTo, placeOf } from "./moving"
import { pathUnder } from "./pathUnder"

interface Target {
  pane: string
  side: SideName
  /** The folder under the pointer, if it isn't the one that the list shows. */
  path?: string
  area: Area
}

/** Returns where files would go if they were dropped at a point of the window. */
function targetAt(x: number, y: number): Target | null {
  const place = document.elementFromPoint(x, y)
  const side = place?.closest<HTMLElement>("[data-side]")?.dataset.side as SideName | undefined
  const pane = place?.closest<HTMLElement>("[data-pane]")?.dataset.pane
  if (!side || !pane) return null
  const folder = listsOf(pane)[side]
  if (folder.now.path === null) return null
  const field = place!.closest<HTMLInputElement>("[data-path]")
  const above = field && pathUnder(field, x, folder.now.path, folder.now.home)
  if (above) return { pane, side, ...above }
  const row = place!.closest("[role=option]")
  const entry = row && folder.rows().find(({ name }) => row.id === rowId(`${pane}-${side}`, name))
  if (entry?.isDir) return { pane, side, path: entry.path, area: areaOf(row!) }
  return { pane, side, area: areaOf(place!.closest("[data-side]")!.querySelector(".list")!) }
}

/** Returns whether entries can be dropped there. Within a side, they are moved into another folder. */
function accepts({ pane, side, path }: Target, { entries, ...from }: Carried) {
  if (side !== from.side) return true
  const isElsewhere = path === undefined ? pane !== from.pane : path !== listsOf(from.pane)[side].now.path
  const isMove = placeOf(side, pane) === placeOf(side, from.pane)
  return isElsewhere && isMove && !entries.some((entry) => entry.path === path)
}

const showTarget = (target: Target | null) => useDrag.setState({ area: target?.area ?? null })

/** How often to look what is under a pointer that rests, in milliseconds: a list may show new rows there. */
const often = 100

/** In pixels. A hand that trembles may slip onto the next row while it clicks, which may be a folder. */
const slip = 18

/** Starts dragging the selected entries if the mouse moves after a press on a row. Dropped on the other side, they are
 *  copied; on another folder of the same side, they are moved. Otherwise calls `click`. */
export function dragFrom(press: globalThis.MouseEvent, pane: string, side: SideName, click: () => unknown) {
  let dragged: Carried | null = null
  let target: Target | null = null
  let last = press
  let watch: ReturnType<typeof setInterval> | undefined

  const look = () => {
    const found = targetAt(last.clientX, last.clientY)
    target = found && accepts(found, dragged!) ? found : null
    showTarget(target)
  }
  const move = (event: MouseEvent) => {
    if (!dragged && !isDrag(press, event, slip)) return
    last = event
    dragged ??= { pane, side, entries: listsOf(pane)[side].targets() }
    watch ??= setInterval(look, often)
    look()
  }
  const end = () => {
    clearInterval(watch)
    showTarget(null)
  }
  const release = async () => {
    end()
    if (!dragged) click()
    else if (!target || (await isCovered(last))) return
    else if (target.side === side) moveTo(dragged, target.pane, target.path)
    else copyTo(dragged, target.pane, target.side, target.path)
  }
  followPointer({ move, release, giveUp: end })
}

/** Uploads files that are dropped from other programs. The position comes from the page and the paths come from the
 *  back end, in either order. A busy page may get the second much later than the first. */
export function hearDrops() {
  const end = new AbortController()
  const { signal } = end
  let target: Target | null | undefined
  let paths: string[] | undefined
  const forget = () => (target = paths = undefined)
  const take = async () => {
    if (target === undefined || !paths) return
    const [to, from] = [target, paths]
    forget()
    if (to?.side !== "remote") return
    const entries = await Promise.all(from.map((path) => call("local_get_path_info", { path })))
    await copyTo(
      { pane: to.pane, side: "local", entries: entries.filter((entry) => !!entry) },
      to.pane,
      "remote",
      to.path,
    )
  }

  const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes("text/uri-list")
  const hover = (event: DragEvent) => {
    if (!hasFiles(event)) return
    forget() // half of an earlier drop, whose other half won't come
    const found = targetAt(event.clientX, event.clientY)
    showTarget(found?.side === "remote" ? found : null)
    if (found?.side === "remote") event.preventDefault()
  }
  const drop = (event: DragEvent) => {
    event.preventDefault()
    showTarget(null)
    if (!hasFiles(event)) return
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
