import { type Palette, type PaletteName, type Theme, isTheme, palettes } from "./palettes"

export const storageKey = "vostel-theme"

/** Former names of themes, which may still be stored. */
const renamed: Record<string, PaletteName> = {
  clay: "gruvbox-dark",
  grape: "dracula",
  "icy-blue": "nord",
  "raspberry-blue": "tokyo-night",
  celadon: "everforest",
  cherry: "rose-pine",
}

export function currentTheme(): Theme {
  try {
    const name = localStorage.getItem(storageKey) || localStorage.getItem("theme") || ""
    const theme = renamed[name] ?? name
    return isTheme(theme) ? theme : "dark"
  } catch {
    return "dark" // the storage can't be read
  }
}

export const prefersDark = matchMedia("(prefers-color-scheme: dark)")

function currentPaletteName(): PaletteName {
  const theme = currentTheme()
  return theme === "system" ? (prefersDark.matches ? "dark" : "light") : theme
}

export const currentPalette = (): Palette => palettes[currentPaletteName()]

/** Gives the page the colors of the current theme: see `themeRules`. */
export function colourPage() {
  const name = currentPaletteName()
  const { scheme } = palettes[name]
  const root = document.documentElement
  root.className = name === scheme ? name : `${scheme} ${name}`
  root.style.colorScheme = scheme
}
