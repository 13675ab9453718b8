import "@fontsource-variable/inter"
import "@fontsource-variable/jetbrains-mono"
import { createRoot } from "react-dom/client"

import { App } from "./App"
import { call, on, thisWindow } from "./backend"
import { watchKeyboard } from "./ui/keyboard"
import { applyTheme } from "./ui/theme"
import "./ui/base.css"
import { start } from "./start/store"

applyTheme()
watchKeyboard()
createRoot(document.getElementById("root")!).render(<App />)

// The window shows itself with its first page on it, in its own letters, and in any case soon.
const ready = Promise.allSettled([start(), document.fonts.load('13px "Inter Variable"')])
const soon = new Promise((resolve) => setTimeout(resolve, 300))
const { hidden, spare } = thisWindow()
if (!hidden) Promise.race([ready, soon]).then(() => call("window.show"))
if (spare) {
  on("spare-adopted", start) // the vault may have been opened since
  ready.then(() => call("spare_window_ready"))
}
