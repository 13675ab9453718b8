// Applies the current theme before the page is first painted. This is a separate script: see vite.config.ts.

import { colourPage } from "./currentTheme"

colourPage()
