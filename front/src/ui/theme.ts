import { call } from "../backend"
import { type Palette, type Theme, isTheme, palettes } from "./palettes"

const storageKey = "vostel-theme" // theme-boot.js reads it before the first paint
const prefersDark = matchMedia("(prefers-color-scheme: dark)")
const listeners = new Set<(palette: Palette) => void>()

export function currentTheme(): Theme {
  const name = localStorage.getItem(storageKey)
  return isTheme(name) ? name : "dark"
}

export function currentPalette(): Palette {
  const theme = currentTheme()
  return palettes[theme === "system" ? (prefersDark.matches ? "dark" : "light") : theme]
}

export function chooseTheme(theme: Theme) {
  localStorage.setItem(storageKey, theme)
  applyTheme()
}

/** Colours the page, and whatever listens, as the theme says. */
export function applyTheme() {
  const palette = currentPalette()
  const { scheme, background, text, accent, ansi } = palette
  const [, red, green, yellow] = ansi
  const { style } = document.documentElement
  style.colorScheme = scheme
  for (const [name, colour] of Object.entries({ background, text, accent, red, green, yellow }))
    style.setProperty(`--${name}`, colour!)
  call("window.set_dark", { dark: currentTheme() === "system" ? null : scheme === "dark" })
  for (const listener of listeners) listener(palette)
}

export function onThemeChange(listener: (palette: Palette) => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

prefersDark.addEventListener("change", applyTheme)
window.addEventListener("storage", ({ key }) => key === storageKey && applyTheme())
