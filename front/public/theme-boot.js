// Puts the theme that was last used on the page before its first paint.
;(() => {
  const renamed = {
    clay: "gruvbox-dark",
    grape: "dracula",
    "icy-blue": "nord",
    "raspberry-blue": "tokyo-night",
    celadon: "everforest",
    cherry: "rose-pine",
  }
  const palettes = {
    nord: "dark",
    dracula: "dark",
    "catppuccin-mocha": "dark",
    "tokyo-night": "dark",
    "gruvbox-dark": "dark",
    "rose-pine": "dark",
    everforest: "dark",
    "catppuccin-latte": "light",
    "gruvbox-light": "light",
    "rose-pine-dawn": "light",
  }

  let theme = "dark"
  try {
    theme = localStorage.getItem("vostel-theme") || localStorage.getItem("theme") || theme
  } catch {
    // Without storage, dark it is.
  }
  theme = renamed[theme] ?? theme

  const prefersLight = !matchMedia("(prefers-color-scheme: dark)").matches
  const scheme =
    palettes[theme] ?? (theme === "light" || (theme === "system" && prefersLight) ? "light" : "dark")
  const root = document.documentElement
  root.classList.add(scheme)
  if (palettes[theme]) root.classList.add(theme)
  root.style.colorScheme = scheme
})()
