import { execFileSync } from "node:child_process"
import { readFileSync } from "node:fs"
import { createRequire } from "node:module"
import { join, resolve } from "node:path"
import { afterAll, beforeAll, expect, test } from "vitest"
import { type ViteDevServer, createServer } from "vite"

import { App, keys } from "./app"

// The pages with their stand-in for the back end, in the web view's own browser.
const libraries = execFileSync("pkg-config", ["--variable=libdir", "webkit2gtk-4.1"], { encoding: "utf8" })
const browser = join(libraries.trim(), "webkit2gtk-4.1/MiniBrowser")
const axe = readFileSync(createRequire(import.meta.url).resolve("axe-core/axe.min.js"), "utf8")

let pages: ViteDevServer
let app: App
beforeAll(async () => {
  pages = await createServer({
    root: resolve(import.meta.dirname, ".."),
    server: { port: 0, hmr: false, watch: null },
    logLevel: "error",
  })
  await pages.listen()
  app = await App.start({ binary: browser, env: { MESA_SHADER_CACHE_DISABLE: "true" } })
  await app.run("setTimeout(() => (location.href = args[0]))", `${pages.resolvedUrls!.local[0]}?example`)
  await app.sees("DB clusters")
  await app.run(`${axe}; window.axe = axe`)
}, 60_000)
afterAll(async () => {
  await app?.[Symbol.asyncDispose]()
  await pages?.close()
})

/** Returns the serious accessibility violations on the page or a part of it, with their elements. */
const faults = (place = "html") =>
  app.run<string[]>(
    `
    const { violations } = await axe.run(args[0], { rules: { "label-content-name-mismatch": { enabled: true } } })
    return violations
      .filter(({ impact }) => impact === "serious" || impact === "critical")
      .flatMap(({ id, nodes }) => nodes.map(({ html }) => id + ": " + html.slice(0, 200)))`,
    place,
  )

/** The name may be followed by a note: "Forwards 1 down". */
const goTo = (page: string) =>
  app.run(
    `[...document.querySelectorAll("nav a")]
      .find((link) => link.textContent.startsWith(args[0]))
      .dispatchEvent(new MouseEvent("mousedown", { bubbles: true }))`,
    page,
  )

test.each([
  ["Hosts", "DB clusters"],
  ["Keys", "Laptop"],
  ["Forwards", "PostgreSQL"],
  ["AI agents", "Access keys"],
  ["Settings", "Appearance"],
])("Home shows %s without serious accessibility faults", async (page, text) => {
  await goTo(page)
  await app.sees(text)
  expect(await faults()).toEqual([])
})

test("A list names the row that arrows have reached", async () => {
  await goTo("Forwards")
  await app.sees("PostgreSQL")
  await app.strike(keys.down)
  const row = "document.getElementById(document.activeElement.getAttribute('aria-activedescendant'))"
  expect(await app.run(`return ${row}.textContent`)).toContain("PostgreSQL")
})

test("Screen readers are told what changes, and how the focused field is called", async () => {
  const announced = () => app.run<string>("return standIn.announced.splice(0).join()")
  await goTo("Settings")
  await app.press("Support screen readers")
  await app.run("agentAsks('file')") // the focus stays where it is
  await expect.poll(announced).toContain("nginx.conf")
  await app.answer("Deny")

  await goTo("Hosts")
  await app.strike("web")
  const label = "document.getElementById(document.activeElement.getAttribute('aria-labelledby'))"
  expect(await app.run(`return ${label}.ariaLabel`)).toBe("Find a host")
  await app.strike(keys.escape)

  await app.press("web-1")
  await app.sees("web-1")
  await app.strike("x")
  expect(await app.run("return document.querySelectorAll('.field-label').length")).toBe(1)
  await app.run(`
    const [tab] = Object.values((await __VOSTEL__.invoke("session_get_state")).tabs).filter(({ title }) => title === "web-1")
    standIn.print(tab.sshSessionId, "3 packages can be upgraded\\r\\n")`)
  await expect.poll(announced).toContain("3 packages can be upgraded")
  await app.press("Home")
  await goTo("Settings")
  await app.press("Support screen readers")
})

test.each([
  ["web-1", "terminal"],
  ["Web servers", "terminal"],
  ["db-1", "disconnected terminal"],
  ["nas", "list of files"],
  ["mail", "question"],
])("Tab %s, a %s, has no serious accessibility faults", async (tab) => {
  await app.press(tab)
  await app.run("while (!document.querySelector('.panes')) await new Promise(requestAnimationFrame)")
  expect(await faults()).toEqual([])
})

test.each(["typed", "long", "file", "sudo"])(
  "An agent's request, %s, has no serious accessibility faults",
  async (kind) => {
    await app.run("agentAsks(args[0])", kind)
    await app.sees(/Laptop (wants|needs)/)
    expect(await faults(".approvals")).toEqual([])
    await app.answer("Deny")
    await app.run("while (document.querySelector('.approvals')) await new Promise(requestAnimationFrame)")
  },
)

test("The names of tabs begin with what is visible of them, however little room there is", async () => {
  await app.run("agentAsks('typed')") // in a split tab
  await app.sees("AI agent")
  for (const room of ["enough", "little", "none", "asks", "signs"]) {
    await app.run("document.querySelector('.strip').dataset.room = args[0]", room)
    expect(await faults(".strip"), room).toEqual([])
  }
  await app.answer("Deny")
})

test("The folder of scrolled hosts stays in sight, and covers none that arrows have reached", async () => {
  await app.run("setTimeout(() => (location.href = '?hosts=300'))")
  await app.sees("just now") // the list begins around the host that was used last
  const rowAt = (place: string) =>
    app.run(
      `
      const { x, y } = document.querySelector(args[0]).getBoundingClientRect()
      return document.elementFromPoint(x + 50, y + 10).closest(".row").textContent`,
      place,
    )
  await expect.poll(() => rowAt("#hosts")).toContain("Production")
  await app.strike(...Array<string>(20).fill(keys.up))
  const chosen = "#hosts [aria-selected=true]"
  expect(await rowAt(chosen)).toBe(
    await app.run("return document.querySelector(args[0]).textContent", chosen),
  )
})
