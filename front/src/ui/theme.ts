import { call } from "../backend"
import { pageColours } from "./colours"
import { currentPalette, currentTheme, prefersDark, storageKey } from "./currentTheme"
import type { Palette, Theme } from "./palettes"

export { currentPalette, currentTheme } from "./currentTheme"

const listeners = new Set<(palette: Palette) => void>()

export function chooseTheme(theme: Theme) {
  localStorage.setItem(storageKey, theme)
  applyTheme()
}

/** Applies the theme to the page, and to everything that listens for it. */
export function applyTheme() {
  const palette = currentPalette()
  const { scheme } = palette
  const { style } = document.documentElement
  style.colorScheme = scheme
  for (const [name, colour] of Object.entries(pageColours(palette))) style.setProperty(`--${name}`, colour)
  call("window.set_dark", { dark: currentTheme() === "system" ? null : scheme === "dark" })
  for (const listener of listeners) listener(palette)
}

export function onThemeChange(listener: (palette: Palette) => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

prefersDark.addEventListener("change", applyTheme)
window.addEventListener("storage", ({ key }) => key === storageKey && applyTheme())
