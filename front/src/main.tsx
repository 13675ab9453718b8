// Not the variable fonts: after each change of a stylesheet, the web view would create them anew and never free the
// old ones.
import "@fontsource/inter/400.css"
import "@fontsource/inter/600.css"
import "@fontsource/jetbrains-mono/400.css"
import "@fontsource/jetbrains-mono/700.css"
import { createRoot } from "react-dom/client"

import { App, loadPages } from "./App"
import { call, on, thisWindow } from "./backend"
import { showWhyInvalid } from "./ui/invalidFields"
import { watchKeyboard } from "./ui/keyboard"
import { serveScreenReader } from "./ui/screenReader"
import { applyThemeOutside } from "./ui/theme"
import "./ui/base.css"
import { start, useVault } from "./start/store"

/** The least time between two reloads after errors, in milliseconds. */
const reloadInterval = 10_000

/** Reloads the page after an error that has emptied it: the window couldn't even be closed. */
async function drawAnew(error: unknown) {
  const message = `${error}\n${(error as Error | null)?.stack}`
  await call("log.log", { level: "error", message }).catch(() => {})
  const isAgain = sessionStorage.getItem("drawn-anew") !== null
  const reload = () => {
    sessionStorage.setItem("drawn-anew", "yes")
    location.reload()
  }
  setTimeout(reload, isAgain ? reloadInterval - performance.now() : 0) // which began with the last reload
}

watchKeyboard()
showWhyInvalid()
serveScreenReader()
createRoot(document.getElementById("root")!, { onUncaughtError: drawAnew }).render(<App />)

// The window becomes visible once its first page is drawn with its own fonts, or after a short time in any case.
const firstPage = start().then(() => (useVault.getState().stage.at === "open" ? loadPages() : undefined))
const fonts = ["13px Inter", "600 13px Inter"].map((font) => document.fonts.load(font))
const ready = Promise.allSettled([firstPage, ...fonts])
const soon = new Promise((resolve) => setTimeout(resolve, 300))
if (thisWindow.isMain)
  document.title = "vostel" // other windows have their tab's title from the beginning
else loadPages() // a vault is open, or soon will be
if (!thisWindow.hidden) Promise.race([ready, soon]).then(() => call("window.show"))
const later = () => {
  applyThemeOutside()
  loadPages()
}
ready.then(() => setTimeout(later, 300)) // once the password page is on the screen
if (thisWindow.spare) {
  on("spare-adopted", start) // the vault may have been opened since
  Promise.all([ready, loadPages()]).then(() => call("spare_window_ready"))
}
