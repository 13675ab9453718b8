import type { MouseEvent as Press } from "react"

import { type PanePlacement, type SessionTab, call, on } from "../backend"
import { holdKeys, overtakenKeys } from "../ui/heldKeys"
import { followPointer, isDrag } from "../ui/pointer"
import { currentPalette } from "../ui/theme"
import { useDrag } from "../workspace/dropArea"
import { areaBelowTabs, panesIn, placementAt, tabHeight } from "../workspace/placement"
import { canJoin, here, rootOf, show, tabNow, thisWindowNow, update } from "../workspace/workspace"
import { landed, place } from "./acts"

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

/** Drags a tab: along the strip, over the panes of another tab, or out of the window. */
export async function pressTab(tab: SessionTab, press: Press<HTMLElement>) {
  const { tabIds, activeTabId } = thisWindowNow()
  const grab = press.clientX - press.currentTarget.getBoundingClientRect().left
  const at = tabIds.indexOf(tab.id)
  // The dragged tab can be dropped into the one that was visible before it, or else into its neighbor.
  const below = activeTabId !== tab.id ? activeTabId : (tabIds[at + 1] ?? tabIds[at - 1] ?? null)
  const into = tabNow(below ?? "")
  const docks = !!into && canJoin(tab, into)
  let dragged = false
  let far = false
  let index = at
  let drop = () => show(tab.id)

  const move = (event: MouseEvent) => {
    const { clientX, clientY, screenX, screenY } = event
    dragged ||= isDrag(press, event)
    if (!dragged) return
    far ||= isDrag(press, event, tabHeight) // a click may move the pointer off the tab
    const point = { cursorX: screenX, cursorY: screenY }
    const offset = { tabOffsetX: clientX, tabOffsetY: clientY }
    if (here.id && tabIds.length === 1) {
      stop()
      const whole = { ...point, ...offset, grabOffsetX: grab, allowMixedTabs: true, singleTabWindow: true }
      call("drag_start", { tabId: tab.id, fromWindowId: here.id, ...whole })
    } else if (far && (clientX < 0 || clientY < 0 || clientX > innerWidth || clientY > innerHeight)) {
      stop()
      hideArea()
      leave(event)
    } else if (far && clientY > tabHeight) {
      if (below && thisWindowNow().activeTabId === tab.id) show(below)
      const placement = docks && hoverPanes(into, clientX, clientY)
      drop = placement ? () => place(tab.id, placement) : () => leave(event)
      if (!placement)
        useDrag.setState({ area: { left: clientX - grab, top: clientY - press.clientY, ...ownWindow } })
    } else {
      hideArea()
      drop = () => show(tab.id)
      const now = indexAt(clientX, tab.id)
      if (now === index) return
      index = now
      call("session_reorder_tab", { windowId: here.id, tabId: tab.id, newIndex: index })
    }
  }
  const leave = ({ screenX, screenY }: MouseEvent) =>
    detach(tab, { x: screenX, y: screenY }, grab, press.clientY).then(() => show(below))
  const release = () => {
    hideArea()
    if (dragged) drop()
  }
  const giveUp = () => {
    hideArea()
    if (index !== at) call("session_reorder_tab", { windowId: here.id, tabId: tab.id, newIndex: at })
    show(tab.id)
  }
  const stop = followPointer({ move, release, giveUp })
  await show(tab.id)
}

/** Follows the head of a pane to another place in its tab. */
export function pressHead(pane: string, tab: SessionTab, press: Press<HTMLElement>) {
  let placement: PanePlacement | null = null
  const move = (event: MouseEvent) => {
    if (placement || isDrag(press, event)) placement = hoverPanes(tab, event.clientX, event.clientY, pane)
  }
  const release = () => {
    hideArea()
    if (placement) place(pane, placement)
  }
  followPointer({ move, release, giveUp: hideArea })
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
  const hoverPane = ({ windowX, windowY }: { windowX: number; windowY: number }) => {
    const shown = tabNow(thisWindowNow().activeTabId ?? "")
    call("drag_set_pane_placement", { placement: shown ? hoverPanes(shown, windowX, windowY) : null })
  }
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
