import { call } from "../backend"
import { here } from "../workspace/workspace"

let told = ""

/** Tells the back end where the tabs stand on the screen: other windows' tabs may be dropped among them. */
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
