import { expect, test, vi } from "vitest"

import { bridge } from "../../../stand-in/backend"
import { rowId } from "../../ui/List"
import { useWorkspace } from "../../workspace/workspace"
import { copyTo } from "./copying"
import { dragFrom, hearDrops } from "./dragging"
import { listsOf } from "./lists"

vi.mock("./copying", () => ({ copyTo: vi.fn() }))

declare const standIn: { emit: (event: string, payload: unknown) => void }

const folder = (name: string) => ({ name, path: `/srv/${name}`, isDir: true, isHidden: false })

/** The page at the pointer, which rests on the first row of the host's list. */
const place = {
  closest(selector: string) {
    if (selector === "[data-side]") return { dataset: { side: "remote" } }
    if (selector === "[data-pane]") return { dataset: { pane: "files" } }
    if (selector !== "[role=option]") return null
    return {
      id: rowId("files-remote", listsOf("files").remote.rows()[0]!.name),
      getBoundingClientRect: () => ({}),
    }
  },
}

test("files are dropped into the folder that is under the pointer by then", async () => {
  vi.useFakeTimers()
  vi.stubGlobal("window", Object.assign(new EventTarget(), { __VOSTEL__: bridge }))
  vi.stubGlobal("document", { elementFromPoint: () => place })
  const { windows } = useWorkspace.getState()
  useWorkspace.setState({ windows: { main: windows.main! } })
  const { remote } = listsOf("files")
  remote.use.setState({ path: "/srv", entries: [folder("img")] })

  const at = (type: string, clientY: number) => Object.assign(new Event(type), { clientX: 0, clientY })
  dragFrom(at("mousedown", 0) as MouseEvent, "files", "local", () => {})
  window.dispatchEvent(at("mousemove", 50))
  remote.use.setState({ entries: [folder("aaa"), folder("img")] })
  await vi.advanceTimersByTimeAsync(200)
  window.dispatchEvent(at("mouseup", 50))
  await vi.advanceTimersByTimeAsync(0)
  expect(copyTo).toHaveBeenCalledExactlyOnceWith(expect.anything(), "files", "remote", "/srv/aaa")
  expect(vi.getTimerCount()).toBe(0)
})

test("a click during which the hand trembles moves nothing", () => {
  const click = vi.fn()
  const at = (type: string, clientY: number) => Object.assign(new Event(type), { clientX: 0, clientY })
  dragFrom(at("mousedown", 20) as MouseEvent, "files", "local", click)
  window.dispatchEvent(at("mousemove", 8))
  window.dispatchEvent(at("mouseup", 8))
  expect(click).toHaveBeenCalledOnce()
})

test("files dropped from other programs are uploaded however late their paths arrive", async () => {
  vi.mocked(copyTo).mockClear()
  const stop = hearDrops()
  const at = (type: string, carried = "text/uri-list") =>
    Object.assign(new Event(type), { clientX: 0, clientY: 0, dataTransfer: { types: [carried] } })
  const tellPaths = async (path: string) => {
    standIn.emit("files-dropped", [path])
    await vi.advanceTimersByTimeAsync(0)
  }
  await tellPaths("/home/mira/index.html") // the page hasn't heard of this drop
  window.dispatchEvent(at("drop", "text/plain"))
  for (const path of ["/home/mira/shop", "/home/mira/Downloads"]) {
    window.dispatchEvent(at("dragover"))
    window.dispatchEvent(at("drop"))
    await vi.advanceTimersByTimeAsync(2000)
    await tellPaths(path)
    const entries = [expect.objectContaining({ path })]
    expect(copyTo).toHaveBeenLastCalledWith(
      expect.objectContaining({ entries }),
      "files",
      "remote",
      "/srv/aaa",
    )
  }
  expect(copyTo).toHaveBeenCalledTimes(2)
  stop()
})
