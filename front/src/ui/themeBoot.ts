// Puts the current theme on the page before its first paint, as a script of its own: see vite.config.ts. The classes
// choose a background in theme-boot.css.

import { currentPaletteName } from "./currentTheme"
import { palettes } from "./palettes"

const name = currentPaletteName()
const { scheme } = palettes[name]
const { classList, style } = document.documentElement
classList.add(scheme, name)
style.colorScheme = scheme
