import { call } from "../backend"
import { colourPage, currentPalette, currentTheme, prefersDark, storageKey } from "./currentTheme"
import type { Palette, Theme } from "./palettes"

export { currentPalette, currentTheme } from "./currentTheme"

const listeners = new Set<(palette: Palette) => void>()

export function chooseTheme(theme: Theme) {
  localStorage.setItem(storageKey, theme)
  changeTheme()
}

/** Applies the theme to open lists and file dialogs, which aren't part of the page. Meanwhile no call gets an answer, so
 *  a new page does this only once it's on the screen. */
export function applyThemeOutside() {
  const theme = currentTheme()
  call("window.set_dark", { dark: theme === "system" ? null : currentPalette().scheme === "dark" })
}

function changeTheme() {
  colourPage()
  for (const listener of listeners) listener(currentPalette())
  applyThemeOutside()
}

export function onThemeChange(listener: (palette: Palette) => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

prefersDark.addEventListener("change", changeTheme)
window.addEventListener("storage", ({ key }) => key === storageKey && changeTheme())
