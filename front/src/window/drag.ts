import type { MouseEvent as Press } from "react"

import { type PanePlacement, type SessionTab, call, on, thisWindow } from "../backend"
import { holdKeys, holdKeysUntil, overtakenKeys } from "../ui/heldKeys"
import { oneAtATime } from "../ui/oneAtATime"
import { followPointer, isDrag } from "../ui/pointer"
import { currentPalette } from "../ui/theme"
import { isCovered, useDrag } from "../workspace/dropArea"
import { areaBelowTabs, panesIn, placementAt, tabHeight } from "../workspace/placement"
import { canJoin, rootOf, show, tabNow, windowNow, update } from "../workspace/workspace"
import { place, showDropped } from "./tabActions"

/** What shows that a tab gets a window of its own, in pixels. */
const ownWindow = { width: 240, height: 150 }

const hideArea = () => useDrag.setState({ area: null })

/** Shows what a drop at this point of the window would do while it shows a tab, or is about to.
 *
 *  @param moved The dragged pane, if it's one of the tab's. */
function hoverPanes(tab: SessionTab, x: number, y: number, moved?: string): PanePlacement | null {
  const whole = areaBelowTabs()
  const found = placementAt(panesIn(rootOf(tab), whole), whole, x, y, moved)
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

/** In milliseconds: the time between two looks whether another window covers this one. */
const coverCheckInterval = 100

/** Drags a tab: along the strip, over the panes of another tab, or out of the window. There, and over other windows of
 *  vostel, the back end goes on with it. `ended` is called when the page no longer does. */
export async function pressTab(tab: SessionTab, press: Press<HTMLElement>, ended: () => void) {
  const { tabIds, activeTabId } = windowNow()
  const grab = press.clientX - press.currentTarget.getBoundingClientRect().left
  const at = tabIds.indexOf(tab.id)
  // The dragged tab can be dropped into the one that was visible before it, or else into its neighbor.
  const below = activeTabId !== tab.id ? activeTabId : (tabIds[at + 1] ?? tabIds[at - 1] ?? null)
  let index = at
  let dragged: MouseEvent | undefined
  let far = false
  let isOver = false
  let drop: () => unknown = () => {}

  const moveAlongStrip = (x: number) => {
    hideArea()
    drop = () => show(tab.id)
    const now = indexAt(x, tab.id)
    if (now === index) return
    index = now
    call("session_reorder_tab", { windowId: thisWindow.id, tabId: tab.id, newIndex: index })
  }
  const moveOverPanes = (event: MouseEvent) => {
    const { clientX, clientY } = event
    if (below && windowNow().activeTabId === tab.id) show(below)
    const into = tabNow(below ?? "")
    const placement = into && canJoin(tab, into) && hoverPanes(into, clientX, clientY)
    drop = placement ? () => place(tab.id, placement) : () => leave(event)
    if (!placement)
      useDrag.setState({ area: { left: clientX - grab, top: clientY - press.clientY, ...ownWindow } })
  }
  const leave = async ({ screenX, screenY }: MouseEvent) => {
    end()
    await detach(tab, { x: screenX, y: screenY }, grab, press.clientY)
    await show(below)
  }

  const lookForWindow = oneAtATime(async () => {
    const event = dragged!
    if ((await isCovered(event)) && !isOver) await leave(event)
    else await new Promise((resolve) => setTimeout(resolve, coverCheckInterval))
  })
  const move = (event: MouseEvent) => {
    const { clientX: x, clientY: y } = event
    if (!dragged && !isDrag(press, event)) return
    dragged = event
    far ||= isDrag(press, event, tabHeight) // a click may move the pointer off the tab
    if (!thisWindow.isMain && tabIds.length === 1) {
      end()
      return dragWindow(tab, press, event, grab)
    }
    if (far && (x < 0 || y < 0 || x > innerWidth || y > innerHeight)) return leave(event)
    if (far && y > tabHeight) moveOverPanes(event)
    else moveAlongStrip(x)
    if (far) lookForWindow()
  }
  const end = () => {
    isOver = true
    stop()
    ended()
    hideArea()
  }
  const release = async () => {
    end()
    if (dragged) await (far && (await holdKeys(isCovered(dragged))) ? leave(dragged) : drop())
  }
  const giveUp = () => {
    end()
    if (index !== at) call("session_reorder_tab", { windowId: thisWindow.id, tabId: tab.id, newIndex: at })
    show(tab.id)
  }
  const stop = followPointer({ move, release, giveUp })
  await show(tab.id)
}

/** Lets the back end drag a whole window by its only tab. */
const dragWindow = (
  tab: SessionTab,
  { clientX, clientY }: Press,
  { screenX, screenY }: MouseEvent,
  grab: number,
) =>
  call("drag_start", {
    tabId: tab.id,
    fromWindowId: thisWindow.id,
    cursorX: screenX,
    cursorY: screenY,
    tabOffsetX: clientX,
    tabOffsetY: clientY,
    grabOffsetX: grab,
    singleTabWindow: true,
  })

/** Drags a pane by its header to another place in its tab. */
export function pressHead(pane: string, tab: SessionTab, press: Press<HTMLElement>) {
  let dragged: MouseEvent | undefined
  let placement: PanePlacement | null = null
  const move = (event: MouseEvent) => {
    // A click may move the pointer a little, and nothing would restore the old arrangement.
    if (!dragged && !isDrag(press, event, tabHeight)) return
    dragged = event
    placement = hoverPanes(tab, event.clientX, event.clientY, pane)
  }
  const release = async () => {
    hideArea()
    if (placement && !(await isCovered(dragged!))) await place(pane, placement)
  }
  followPointer({ move, release, giveUp: hideArea })
}

/** Lets the back end drag a tab outside the window. Text that was typed before must reach the tab first. */
async function detach(tab: SessionTab, screen: { x: number; y: number }, grab: number, height: number) {
  await overtakenKeys()
  await call("drag_detach_tab", {
    input: {
      tabId: tab.id,
      fromWindowId: thisWindow.id,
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
  const hoverPane = ({ windowX, windowY }: { windowX: number; windowY: number }) => {
    const shown = tabNow(windowNow().activeTabId ?? "")
    call("drag_set_pane_placement", { placement: shown ? hoverPanes(shown, windowX, windowY) : null })
  }
  const nothing = () => useDrag.setState({ ghost: null, area: null })
  const last = () => windowNow().tabIds.length
  // Keys that are pressed after the drop belong to the new tab, even before the page learns of the drop.
  let left = () => {}
  const enter = () => holdKeysUntil(new Promise<void>((resolve) => (left = resolve)))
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
    on("drag-pane-exit", ({ dropped, tabId }) => leave(dropped && tabId ? showDropped(tabId) : update())),
    on("drag-end", nothing),
  ]
  return () => {
    stops.forEach((stop) => stop())
    left()
  }
}
