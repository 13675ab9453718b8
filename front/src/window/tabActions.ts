import { type NewTab, type PanePlacement, type SessionTab, call, thisWindow } from "../backend"
import { holdKeys, loseKeys, overtakenKeys } from "../ui/heldKeys"
import { giveKeyboard } from "../ui/keyboard"
import { showMessage } from "../ui/questions"
import { plain } from "../ui/text"
import { currentPalette } from "../ui/theme"
import { kinds } from "../sessions/kinds"
import { type ConnectAs, connectAsOf } from "../sessions/connecting/connectAs"
import { terminalOn } from "../sessions/terminal/terminalOn"
import { askMainWindow } from "../vault/home"
import { askAbout } from "../workspace/askAbout"
import { heirOf } from "../workspace/heirOf"
import { paneInUse, showPane, takePane } from "../workspace/paneInUse"
import {
  openTab,
  panesOf,
  show,
  tabNow,
  tabOf,
  windowNow,
  turnInto,
  update,
  useWorkspace,
  windowTitle,
} from "../workspace/workspace"

export const openHost = (hostId: string, chosen?: ConnectAs) => openTab(terminalOn(hostId, chosen))

/** Opens a host in a new tab that is waiting for one, if it still is. */
export async function openHostIn(tab: string, hostId: string) {
  if (tabNow(tab)?.type !== "welcome") return openHost(hostId)
  await turnInto(tab, terminalOn(hostId))
  const host = tabOf(tab)
  const { id } = Object.values(useWorkspace.getState().windows).find(({ tabIds }) => tabIds.includes(host))!
  if (id === thisWindow.id) return showPane(tab)
  await call("focus_detached_window", { windowId: id! })
}

/** A tab that asks the user which host to open. */
const blankTab: NewTab = { title: "New tab", tabType: "welcome", status: "connected", metadata: {} }
export const newTab = () => openTab(blankTab)

const names = (tabs: SessionTab[]) => [...new Set(tabs.map((tab) => plain(tab.title)))].join(", ")
const tabsOf = (ids: string[]) => ids.flatMap((id) => tabNow(id) ?? [])

/** Returns sentences on what would be lost if these panes were closed, or without any, if the vault were locked. */
export async function lossesWith(panes?: SessionTab[]) {
  const losses = await holdKeys(call("window.losses", panes && { tabIds: panes.map(({ id }) => id) }))
  return losses.map((loss) => plain(loss, 1000))
}

/** Returns this window's saves that are under way in the panes. */
export const savesIn = (panes: SessionTab[]) =>
  panes.flatMap((pane) => kinds[pane.type]?.savingNow?.(pane) ?? [])

/** Asks the user to confirm if closing the panes would lose something. If saving fails, they stay open. */
async function mayEnd(panes: SessionTab[]): Promise<boolean> {
  const losses = await lossesWith(panes)
  if (!losses.length) return true
  const unsaved = panes.filter((pane) => kinds[pane.type]?.isUnsaved?.(pane))
  const save = async () => {
    const saved = await Promise.all(unsaved.map((pane) => kinds[pane.type]!.save!(pane)))
    return saved.every(Boolean)
  }
  const ids = panes.map(({ id }) => id)
  return askAbout(ids, {
    title: `Close ${names(panes)}?`,
    text: losses.join(" "),
    yes: "Close",
    safely: !!unsaved.length && { label: "Save and close", act: save },
  })
}

/** Tabs that close once their files are saved. */
const closing = new Set<string>()
/** These, and those that are just being closed. */
const going = new Set<string>()

/** Closes a tab with all its panes. The window then shows the one that was used before. It does so at once if a file is
 *  still being saved, and the tab stays if that fails. Closing such a tab again asks, as its host may never respond. */
export async function closeTab(id: string) {
  if (leaving.has(id)) return
  const panes = tabsOf(panesOf(tabNow(id)!))
  const showNext = async () => {
    going.add(id)
    const heir = heirOf(id, going)
    if (windowNow().activeTabId === id && (heir || thisWindow.isMain)) await show(heir)
  }
  const saves = savesIn(panes)
  if (!closing.delete(id) && saves.length) {
    closing.add(id)
    await showNext()
    await Promise.allSettled(saves)
    if (!closing.delete(id) || (await lossesWith(panes)).length) return void going.delete(id)
  } else if (!(await mayEnd(panes))) return
  await showNext()
  await call("session.end_tab", { tabId: id })
  await closeIfEmpty()
  going.delete(id)
}

/** Closes a pane. Closing the last one closes the tab. */
export async function closePane(id: string) {
  if (leaving.has(id)) return
  if (windowNow().tabIds.includes(id) && !tabNow(id)?.panes) return closeTab(id)
  const panes = tabsOf([id])
  if (!(await mayEnd(panes))) return
  await holdKeys(call("session.end_pane", { tabId: id }).then(update))
}

/** Opens a second terminal on the same host beside a pane. */
export function split(tab: SessionTab, side: "right" | "bottom") {
  const { id, hostId } = tab
  const orientation = side === "right" ? "row" : "column"
  const config = hostId ? terminalOn(hostId, connectAsOf(tab)) : blankTab
  const divide = async () => {
    const pane = await call("session_split_pane", { tabId: id, orientation, config })
    await update()
    takePane(pane.id)
  }
  return holdKeys(divide())
}

/** Moves a pane within its tab, or a tab into the panes of another one. It keeps the keyboard, or gets it. */
export function place(tabId: string, placement: PanePlacement) {
  const pane = paneInUse(tabNow(tabId)!)
  const move = async () => {
    await call("session_place_pane", { tabId, placement })
    await showDropped(pane)
  }
  return holdKeys(move()).catch((reason) =>
    showMessage({ title: "The tab can’t be moved there", text: String(reason) }),
  )
}

/** Shows the pane of a tab that has been dropped here, and gives it the keyboard. */
export async function showDropped(pane: string) {
  await update()
  takePane(pane)
  setTimeout(giveKeyboard) // the page has been drawn by then, and a pane that was in use before has lost it
}

/** Tabs and panes that are about to move to other windows. */
const leaving = new Set<string>()

/** Waits until the user has typed nothing for 1.5 seconds. */
const pauseInTyping = () =>
  new Promise<void>((resolve) => {
    const end = new AbortController()
    let timer: ReturnType<typeof setTimeout>
    const wait = () => {
      clearTimeout(timer)
      timer = setTimeout(() => {
        end.abort()
        resolve()
      }, 1500)
    }
    window.addEventListener("keydown", wait, { signal: end.signal, capture: true })
    wait()
  })

/** Moves a tab or pane once another window has the focus, which `open` brings forward. Until then, typed text still goes
 *  there, so it must stay in this page. */
async function leave(id: string, open: () => Promise<unknown>, move: () => Promise<unknown>) {
  if (leaving.has(id)) return
  leaving.add(id)
  try {
    const left = new Promise((resolve) => window.addEventListener("blur", resolve, { once: true }))
    await open()
    // Not every desktop gives a new window the focus, and on a busy computer it may come late.
    await Promise.race([left, pauseInTyping()])
    await overtakenKeys()
    if (document.hasFocus()) loseKeys()
    await move()
    await update()
  } finally {
    leaving.delete(id)
  }
  await closeIfEmpty()
}

/** Moves a tab, or one of its panes, to a new window. */
export function intoOwnWindow(tab: SessionTab) {
  const { id, panes } = tab
  let toWindowId: string
  const open = async () => {
    toWindowId = await call("session_create_window", {})
    const backgroundColor = currentPalette().background
    const title = windowTitle({ ...tab, panes: null })
    await call("create_detached_window", { tabId: toWindowId, backgroundColor, title })
  }
  const move = async () => {
    const whole = windowNow().tabIds.includes(id) && !panes
    const heir = heirOf(id)
    await call(whole ? "session_move_tab" : "session_move_pane_to_tab", { tabId: id, toWindowId })
    if (whole) await call("session_set_active_tab", { windowId: thisWindow.id, tabId: heir })
  }
  return leave(id, open, move)
}

export const intoMainWindow = ({ id }: SessionTab) =>
  leave(
    id,
    () => askMainWindow({ arriving: id }),
    () => call("session_move_tab", { tabId: id }),
  )

/** Closes a detached window when its last tab is gone. */
async function closeIfEmpty() {
  const { tabIds } = await call("session_get_window", { windowId: thisWindow.id })
  if (!thisWindow.isMain && !tabIds.length) await call("close_detached_window")
}
