import { create } from "zustand"

import { type HomeWish, call, on } from "../backend"
import { type Editing, turnTo } from "../vault/hosts/view"
import { here, show } from "./workspace"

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

/** Shows the panel of a host. From the main window, something can go on once the host is saved. */
export const editHost = (id: string, saved?: () => unknown) =>
  goHome("hosts", { kind: "host", id, ...(saved && { saved }) })

/** Hears what other windows want of this one. */
export const hearWishes = (lock: () => unknown) =>
  on("home-wanted", (wish) => (wish.lock ? lock() : goHome(wish.page, wish.editing)))
