import type { MouseEvent as Press } from "react"

import { type PanePlacement, type SessionTab, call, on } from "../backend"
import { holdKeys, overtakenKeys } from "../ui/heldKeys"
import { followPointer, isDrag } from "../ui/pointer"
import { currentPalette } from "../ui/theme"
import { areaOf, useDrag } from "../workspace/dropArea"
import { paneInUse, takePane } from "../workspace/paneInUse"
import { type Pane, placementAt } from "../workspace/placement"
import { here, show, thisWindowNow, update } from "../workspace/workspace"

/** Shows where a tab would go if it were dropped at this point of the window. */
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

/** Returns the index among the tabs for a dragged tab whose middle is at `x`. */
function indexAt(x: number, except: string): number {
  const tabs = [...document.querySelectorAll<HTMLElement>("[data-tab]")].filter(
    (tab) => tab.dataset.tab !== except,
  )
  return tabs.filter((tab) => {
    const { left, width } = tab.getBoundingClientRect()
    return left + width / 2 < x
  }).length
}

/** Drags a tab: along the strip, over the panes of another tab, or out of the window. */
export async function pressTab(tab: SessionTab, press: Press<HTMLElement>) {
  const { tabIds, activeTabId } = thisWindowNow()
  const grab = press.clientX - press.currentTarget.getBoundingClientRect().left
  const at = tabIds.indexOf(tab.id)
  // The dragged tab can be dropped into the one that was visible before it, or else into its neighbor.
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

/** Adds a tab as a pane to the visible one. */
function drop(tab: SessionTab, placement: PanePlacement) {
  const pane = paneInUse(tab)
  return holdKeys(call("session_place_pane", { tabId: tab.id, placement }).then(() => landed(pane)))
}

/** Focuses a tab that was dropped as a pane. Typed text would otherwise go to another one. */
async function landed(pane: string) {
  await update()
  takePane(pane)
}

/** Lets the back end drag a tab outside the window. Text that was typed before must reach the tab first. */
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

/** Shows tabs that are dragged here from other windows, and focuses them when they are dropped. */
export function hearDrags() {
  const hoverPane = ({ windowX, windowY }: { windowX: number; windowY: number }) =>
    call("drag_set_pane_placement", { placement: hoverPanes(windowX, windowY) })
  const nothing = () => useDrag.setState({ ghost: null, area: null })
  const last = () => thisWindowNow().tabIds.length
  // Keys that are pressed after the drop belong to the new tab, even before the page learns of the drop.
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
