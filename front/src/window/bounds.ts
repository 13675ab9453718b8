import { call, thisWindow } from "../backend"

let told = ""

/** Tells the back end where the tabs stand on the screen: other windows' tabs may be dropped among them. While one is
 *  over them, their places are those without it. */
export function reportBounds(strip: HTMLElement) {
  const ghost = strip.querySelector<HTMLElement>(".ghost")
  const isPushed = (tab: HTMLElement) =>
    !!ghost && !!(ghost.compareDocumentPosition(tab) & Node.DOCUMENT_POSITION_FOLLOWING)
  const bounds = {
    x: screenX,
    y: screenY,
    width: innerWidth,
    height: innerHeight,
    tabBarHeight: strip.parentElement!.offsetHeight,
    tabPositions: [...strip.querySelectorAll<HTMLElement>("[data-tab]")].map((tab) => {
      const { left, width } = tab.getBoundingClientRect()
      const pushed = isPushed(tab) ? ghost!.getBoundingClientRect().width : 0
      return { tabId: tab.dataset.tab!, x: screenX + left - pushed, width }
    }),
  }
  const text = JSON.stringify(bounds)
  if (text === told) return
  told = text
  call("session_register_window_bounds", { windowId: thisWindow.id, bounds })
}
