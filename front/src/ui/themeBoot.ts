// Applies the current theme before the page is first painted. This is a separate script: see vite.config.ts. The
// classes select a background in theme-boot.css.

import { currentPaletteName } from "./currentTheme"
import { palettes } from "./palettes"

const name = currentPaletteName()
const { scheme } = palettes[name]
const { classList, style } = document.documentElement
classList.add(scheme, name)
style.colorScheme = scheme
