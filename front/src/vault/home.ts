import { create } from "zustand"

import { type HomeRequest, call, on, thisWindow } from "../backend"
import { holdKeys } from "../ui/heldKeys"
import { until } from "../ui/stores"
import { hostDeleted, useHosts } from "./hosts/store"
import { type Editing, openPanel, useHostsView } from "./hosts/view"
import { show, useWorkspace, windowIn, windowNow } from "../workspace/workspace"

export type PageName = NonNullable<HomeRequest["page"]>

/** The keys that open each page from anywhere. */
export const pageKeys: Record<PageName, string> = {
  hosts: "Ctrl+Shift+H",
  keys: "Ctrl+Shift+K",
  forwards: "Ctrl+Shift+P",
  agents: "Ctrl+Shift+I",
  settings: "Ctrl+,",
}

/** The page of home that was shown last. */
export const useHome = create<{ page: PageName }>(() => ({ page: "hosts" }))

/** Brings the main window forward, where home is, and tells it what to show or do there. */
export async function askMainWindow(request: HomeRequest) {
  await call("event.emit_to", { target: "main", event: "home-requested", payload: request })
  await call("show_main_window")
}

export async function goHome(page?: PageName, editing?: Editing | null) {
  if (!thisWindow.isMain) return askMainWindow({ ...(page && { page }), ...(editing && { editing }) })
  if (editing && !(await openPanel(editing))) return
  if (editing?.id) useHostsView.setState({ query: "" }) // an old search may not find it
  if (page) useHome.setState({ page })
  await show(null)
}

/** What to do in this window once the main window has saved a host, by the host's id. */
const waiting = new Map<string, () => unknown>()

/** Opens a host for editing. Calls `saved` once the user has saved it. */
export async function editHost(id: string, saved?: () => unknown) {
  if (!useHosts.getState().hosts.has(id)) throw hostDeleted
  if (thisWindow.isMain || !saved) return goHome("hosts", { kind: "host", id, ...(saved && { saved }) })
  waiting.set(id, saved)
  return askMainWindow({
    page: "hosts",
    editing: { kind: "host", id },
    waiting: windowNow().label,
  })
}

async function goOn(id: string) {
  const saved = waiting.get(id)
  waiting.delete(id)
  await call("focus_detached_window", { windowId: thisWindow.id! })
  await saved?.()
}

/** Handles requests and reports from other windows. Returns a function that stops it. */
export function followHomeRequests(lock: () => unknown) {
  const stops = [
    on("home-requested", ({ lock: locks, arriving, page, editing, waiting: target }) => {
      if (locks) return lock()
      if (arriving) return holdKeys(until(useWorkspace, (state) => windowIn(state).activeTabId === arriving))
      const id = editing?.id
      const saved = () => call("event.emit_to", { target: target!, event: "host-saved", payload: { id } })
      return goHome(page, editing && { ...editing, ...(target && { saved }) })
    }),
    on("host-saved", ({ id }) => goOn(id)),
  ]
  return () => stops.forEach((stop) => stop())
}
