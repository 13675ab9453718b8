import { afterEach, expect, test, vi } from "vitest"

afterEach(() => vi.unstubAllGlobals())

test.each([
  [{ "vostel-theme": "nord" }, "dark nord"],
  [{ "vostel-theme": "gruvbox-light" }, "light gruvbox-light"],
  [{ "vostel-theme": "system" }, "light"],
  [{ "vostel-theme": "clay" }, "dark gruvbox-dark"], // its former name
  [{ theme: "light" }, "light"], // the former key
  [{ "vostel-theme": "no theme" }, "dark"],
  [{}, "dark"],
  [null, "dark"], // a storage that can't be read
])(
  "the page begins with the theme that %j stores",
  async (stored: Record<string, string> | null, classes) => {
    const root = { className: "", style: { colorScheme: "" } }
    vi.stubGlobal("localStorage", { getItem: (key: string) => stored![key] ?? null })
    vi.stubGlobal("matchMedia", () => ({ matches: false }))
    vi.stubGlobal("document", { documentElement: root })
    vi.resetModules()
    await import("./themeBoot")
    expect(root.className).toBe(classes)
    expect(root.style.colorScheme).toBe(classes.split(" ")[0])
  },
)
