export interface Palette {
  scheme: "dark" | "light"
  background: string
  text: string
  accent: string
  /** Black, red, green, yellow, blue, magenta, cyan and white, then their bright variants. */
  ansi: readonly string[]
}

const palette = (
  scheme: Palette["scheme"],
  background: string,
  text: string,
  accent: string,
  ansi: string,
): Palette => ({
  scheme,
  background,
  text,
  accent,
  ansi: ansi.split(" "),
})

export const palettes = {
  dark: palette(
    "dark",
    "#0d0c0b",
    "#e7e3de",
    "#7fb0f0",
    "#2a2725 #d66055 #8fbf7f #dfb46a #3573cf #c79be0 #76c2bd #cfcac3 #6d6862 #f3958b #a9d698 #f0cb88 #9fc6f8 #d9b5ee #95d8d3 #f7f4f0",
  ),
  light: palette(
    "light",
    "#f1f0ef",
    "#1f1d1b",
    "#155dbd",
    "#45413d #b3261e #2f6e1d #855600 #155dbd #8a3fa8 #0f7670 #d8d3cd #57524c #c9372c #4a8f37 #e0b030 #2f77dc #9f54bd #178b84 #ffffff",
  ),
  nord: palette(
    "dark",
    "#2e3440",
    "#d8dee9",
    "#88c0d0",
    "#3b4252 #bf616a #a3be8c #ebcb8b #81a1c1 #b48ead #88c0d0 #e5e9f0 #616e88 #bf616a #a3be8c #ebcb8b #81a1c1 #b48ead #8fbcbb #eceff4",
  ),
  dracula: palette(
    "dark",
    "#282a36",
    "#f8f8f2",
    "#bd93f9",
    "#21222c #ff5555 #50fa7b #f1fa8c #bd93f9 #ff79c6 #8be9fd #f8f8f2 #6272a4 #ff6e6e #69ff94 #ffffa5 #d6acff #ff92df #a4ffff #ffffff",
  ),
  "catppuccin-mocha": palette(
    "dark",
    "#1e1e2e",
    "#cdd6f4",
    "#89b4fa",
    "#45475a #f38ba8 #a6e3a1 #f9e2af #89b4fa #f5c2e7 #94e2d5 #bac2de #585b70 #f38ba8 #a6e3a1 #f9e2af #89b4fa #f5c2e7 #94e2d5 #a6adc8",
  ),
  "tokyo-night": palette(
    "dark",
    "#1a1b26",
    "#c0caf5",
    "#7aa2f7",
    "#15161e #f7768e #9ece6a #e0af68 #7aa2f7 #bb9af7 #7dcfff #a9b1d6 #414868 #f7768e #9ece6a #e0af68 #7aa2f7 #bb9af7 #7dcfff #c0caf5",
  ),
  "gruvbox-dark": palette(
    "dark",
    "#282828",
    "#ebdbb2",
    "#83a598",
    "#282828 #cc241d #98971a #d79921 #458588 #b16286 #689d6a #a89984 #928374 #fb4934 #b8bb26 #fabd2f #83a598 #d3869b #8ec07c #ebdbb2",
  ),
  "rose-pine": palette(
    "dark",
    "#191724",
    "#e0def4",
    "#c4a7e7",
    "#26233a #eb6f92 #31748f #f6c177 #9ccfd8 #c4a7e7 #ebbcba #e0def4 #6e6a86 #eb6f92 #31748f #f6c177 #9ccfd8 #c4a7e7 #ebbcba #e0def4",
  ),
  everforest: palette(
    "dark",
    "#2d353b",
    "#d3c6aa",
    "#a7c080",
    "#475258 #e67e80 #a7c080 #dbbc7f #7fbbb3 #d699b6 #83c092 #d3c6aa #859289 #e67e80 #a7c080 #dbbc7f #7fbbb3 #d699b6 #83c092 #d3c6aa",
  ),
  "catppuccin-latte": palette(
    "light",
    "#eff1f5",
    "#4c4f69",
    "#1e66f5",
    "#5c5f77 #d20f39 #40a02b #df8e1d #1e66f5 #ea76cb #179299 #acb0be #6c6f85 #d20f39 #40a02b #df8e1d #1e66f5 #ea76cb #179299 #bcc0cc",
  ),
  "gruvbox-light": palette(
    "light",
    "#fbf1c7",
    "#3c3836",
    "#076678",
    "#fbf1c7 #cc241d #98971a #d79921 #458588 #b16286 #689d6a #7c6f64 #928374 #9d0006 #79740e #b57614 #076678 #8f3f71 #427b58 #3c3836",
  ),
  "rose-pine-dawn": palette(
    "light",
    "#faf4ed",
    "#575279",
    "#907aa9",
    "#f2e9e1 #b4637a #286983 #ea9d34 #56949f #907aa9 #d7827e #575279 #9893a5 #b4637a #286983 #ea9d34 #56949f #907aa9 #d7827e #575279",
  ),
} satisfies Record<string, Palette>

export type PaletteName = keyof typeof palettes
/** The name of a palette, or "system" to follow the desktop's dark or light mode. */
export type Theme = PaletteName | "system"

export const isTheme = (name: unknown): name is Theme =>
  name === "system" || (typeof name === "string" && name in palettes)
