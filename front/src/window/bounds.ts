import { call } from "../backend"
import { here } from "../workspace/workspace"

let told = ""

/** Reports the screen position of the tab strip to the back end, so that tabs from other windows can be dropped on
 *  it. */
export function reportBounds(strip: HTMLElement) {
  const bounds = {
    x: screenX,
    y: screenY,
    width: innerWidth,
    height: innerHeight,
    tabBarHeight: strip.parentElement!.offsetHeight,
    tabPositions: [...strip.querySelectorAll<HTMLElement>("[data-tab]")].map((tab) => {
      const { left, width } = tab.getBoundingClientRect()
      return { tabId: tab.dataset.tab!, x: screenX + left, width }
    }),
  }
  const text = JSON.stringify(bounds)
  if (text === told) return
  told = text
  call("session_register_window_bounds", { windowId: here.id, bounds })
}
