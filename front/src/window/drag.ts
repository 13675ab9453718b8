import type { MouseEvent as Press } from "react"

import { type PanePlacement, type SessionTab, call, on } from "../backend"
import { holdKeys, overtakenKeys } from "../ui/heldKeys"
import { followPointer, isDrag } from "../ui/pointer"
import { currentPalette } from "../ui/theme"
import { areaOf, useDrag } from "../workspace/dropArea"
import { paneInUse, takePane } from "../workspace/paneInUse"
import { type Pane, placementAt } from "../workspace/placement"
import { here, show, thisWindowNow, update } from "../workspace/workspace"

/** Shows what a drop at this point of the window would do. */
function hoverPanes(x: number, y: number): PanePlacement | null {
  const whole = document.querySelector(".panes")
  const panes: Pane[] = [...document.querySelectorAll<HTMLElement>("[data-pane]")].map((pane) => ({
    id: pane.dataset.pane!,
    area: areaOf(pane),
  }))
  const found = whole && placementAt(panes, areaOf(whole), x, y)
  useDrag.setState({ area: found?.area ?? null })
  return found?.placement ?? null
}

/** Where among the tabs of the strip something is whose middle is at x. */
function indexAt(x: number, except: string): number {
  const tabs = [...document.querySelectorAll<HTMLElement>("[data-tab]")].filter(
    (tab) => tab.dataset.tab !== except,
  )
  return tabs.filter((tab) => {
    const { left, width } = tab.getBoundingClientRect()
    return left + width / 2 < x
  }).length
}

/** Follows a pressed tab: along the strip, over the panes of another tab, and out of the window. */
export async function pressTab(tab: SessionTab, press: Press<HTMLElement>) {
  const { tabIds, activeTabId } = thisWindowNow()
  const grab = press.clientX - press.currentTarget.getBoundingClientRect().left
  const at = tabIds.indexOf(tab.id)
  // What a tab can be dropped into is what was shown before it, or its neighbour.
  const below = activeTabId !== tab.id ? activeTabId : (tabIds[at + 1] ?? tabIds[at - 1] ?? null)
  let dragged = false
  let index = at
  let placement: PanePlacement | null = null

  const move = (event: MouseEvent) => {
    const { clientX, clientY, screenX, screenY } = event
    dragged ||= isDrag(press, event)
    if (!dragged) return
    const point = { cursorX: screenX, cursorY: screenY }
    const offset = { tabOffsetX: clientX, tabOffsetY: clientY }
    if (here.id && tabIds.length === 1) {
      stop()
      const whole = { ...point, ...offset, grabOffsetX: grab, allowMixedTabs: true, singleTabWindow: true }
      call("drag_start", { tabId: tab.id, fromWindowId: here.id, ...whole })
    } else if (clientX < 0 || clientY < 0 || clientX > innerWidth || clientY > innerHeight) {
      stop()
      noArea()
      detach(tab, { x: screenX, y: screenY }, grab, press.clientY).then(() => show(below))
    } else if (clientY > 36) {
      if (below && thisWindowNow().activeTabId === tab.id) show(below)
      placement = below ? hoverPanes(clientX, clientY) : null
    } else {
      placement = hoverPanes(-1, -1)
      const now = indexAt(clientX, tab.id)
      if (now === index) return
      index = now
      call("session_reorder_tab", { windowId: here.id, tabId: tab.id, newIndex: index })
    }
  }
  const noArea = () => useDrag.setState({ area: null })
  const release = () => {
    noArea()
    if (placement) drop(tab, placement)
    else if (dragged) show(tab.id)
  }
  const giveUp = () => {
    noArea()
    if (index !== at) call("session_reorder_tab", { windowId: here.id, tabId: tab.id, newIndex: at })
    show(tab.id)
  }
  const stop = followPointer({ move, release, giveUp })
  await show(tab.id)
}

/** Puts a tab beside what another one shows. */
function drop(tab: SessionTab, placement: PanePlacement) {
  const pane = paneInUse(tab)
  return holdKeys(call("session_place_pane", { tabId: tab.id, placement }).then(() => landed(pane)))
}

/** A tab that was dropped among panes has the keyboard, so that nobody goes on typing somewhere else. */
async function landed(pane: string) {
  await update()
  takePane(pane)
}

/** The back end follows a tab that has left its window. What was typed into it before has to be there by then. */
async function detach(tab: SessionTab, screen: { x: number; y: number }, grab: number, height: number) {
  await overtakenKeys()
  await call("drag_detach_tab", {
    input: {
      tabId: tab.id,
      fromWindowId: here.id,
      screenX: screen.x,
      screenY: screen.y,
      tabOffsetX: grab + document.querySelector<HTMLElement>(".home-tab")!.offsetWidth,
      tabOffsetY: height,
      grabOffsetX: grab,
      windowWidth: innerWidth,
      windowHeight: innerHeight,
      allowMixedTabs: true,
      backgroundColor: currentPalette().background,
    },
  })
}

/** Hears of tabs that are dragged here from other windows. */
export function hearDrags() {
  const hoverPane = ({ windowX, windowY }: { windowX: number; windowY: number }) =>
    call("drag_set_pane_placement", { placement: hoverPanes(windowX, windowY) })
  const nothing = () => useDrag.setState({ ghost: null, area: null })
  const last = () => thisWindowNow().tabIds.length
  // What is typed once the tab has been dropped is for it, also before we hear of the drop.
  let left = () => {}
  const enter = () => void holdKeys(new Promise<void>((resolve) => (left = resolve)))
  const leave = (then: Promise<unknown>) => {
    nothing()
    holdKeys(then)
    left()
  }
  const stops = [
    on("drag-ghost-enter", ({ tabData, insertIndex }) => {
      enter()
      useDrag.setState({ ghost: { tab: tabData, index: insertIndex ?? last() } })
    }),
    on("drag-ghost-update", ({ insertIndex }) =>
      useDrag.setState(({ ghost }) => ({ ghost: ghost && { ...ghost, index: insertIndex ?? last() } })),
    ),
    on("drag-ghost-exit", () => leave(update())),
    on("drag-pane-enter", (hover) => {
      enter()
      hoverPane(hover)
    }),
    on("drag-pane-update", hoverPane),
    on("drag-pane-exit", ({ dropped, tabId }) => leave(dropped && tabId ? landed(tabId) : update())),
    on("drag-end", nothing),
  ]
  return () => stops.forEach((stop) => stop())
}
