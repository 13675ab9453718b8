import { create } from "zustand"

import { type HomeWish, call, on } from "../backend"
import { type Editing, turnTo } from "./hosts/view"
import { here, show, thisWindowNow } from "../workspace/workspace"

export type PageName = NonNullable<HomeWish["page"]>

/** They lead to a page from anywhere. */
export const pageKeys: Record<PageName, string> = {
  hosts: "Ctrl+Shift+H",
  keys: "Ctrl+Shift+K",
  forwards: "Ctrl+Shift+P",
  agents: "Ctrl+Shift+I",
  settings: "Ctrl+,",
}

/** Which page of home was shown last. */
export const useHome = create<{ page: PageName }>(() => ({ page: "hosts" }))

/** Home is in the main window: others bring that one forward, and say what is wanted there. */
export async function askMainWindow(wish: HomeWish) {
  await call("event.emit_to", { target: "main", event: "home-wanted", payload: wish })
  await call("show_main_window")
}

export async function goHome(page?: PageName, editing?: Editing) {
  if (here.id) return askMainWindow({ ...(page && { page }), ...(editing && { editing }) })
  if (editing && !(await turnTo(editing))) return
  if (page) useHome.setState({ page })
  await show(null)
}

/** What goes on here once the main window has saved a host, by the host's id. */
const waiting = new Map<string, () => unknown>()

/** Shows the panel of a host. Something can go on once it is saved. */
export function editHost(id: string, saved?: () => unknown) {
  if (!here.id || !saved) return goHome("hosts", { kind: "host", id, ...(saved && { saved }) })
  waiting.set(id, saved)
  return askMainWindow({
    page: "hosts",
    editing: { kind: "host", id },
    waiting: thisWindowNow().label,
  })
}

async function goOn(id: string) {
  const saved = waiting.get(id)
  waiting.delete(id)
  await call("focus_detached_window", { windowId: here.id! })
  await saved?.()
}

/** Hears what other windows want of this one, and tell it. */
export function hearWishes(lock: () => unknown) {
  const stops = [
    on("home-wanted", ({ lock: locks, page, editing, waiting: target }) => {
      if (locks) return lock()
      const id = editing?.id
      const saved = () => call("event.emit_to", { target: target!, event: "host-saved", payload: { id } })
      return goHome(page, editing && { ...editing, ...(target && { saved }) })
    }),
    on("host-saved", ({ id }) => goOn(id)),
  ]
  return () => stops.forEach((stop) => stop())
}
