import { spawn } from "node:child_process"
import { expect, onTestFinished, test } from "vitest"

import { App, keys } from "./app"
import { Sshd } from "./sshd"
import { createVault, openTerminal } from "./vault"
import { until } from "./wait"

type Point = [x: number, y: number]

/** Returns the titles of the tabs in each window. Split tabs have a plus. */
const tabs = (app: App) =>
  app.run<Record<string, string[]>>(`
    const { windows, tabs } = await __VOSTEL__.invoke("session_get_state")
    const title = (id) => tabs[id].title + (tabs[id].panes ? "+" : "")
    return Object.fromEntries(Object.values(windows).map(({ id, tabIds }) => [id ? "other" : "main", tabIds.map(title)]))
  `)

const become = (app: App, wanted: Record<string, string[]>) =>
  until(`the tabs never became ${JSON.stringify(wanted)} but`, async () => {
    const state = JSON.stringify(await tabs(app))
    return { done: state === JSON.stringify(wanted), state }
  })

/**
 * Drags with the real pointer along these points. Waits first, since a new window isn't ready immediately.
 * Before it releases the button, it waits for `ready`.
 */
async function drag(app: App, ...way: Point[]) {
  await dragUntil(app, way, async () => {})
}

async function dragUntil(app: App, way: Point[], ready: () => Promise<unknown>) {
  app.xdotool("sleep", 0.7)
  for (const [index, [x, y]] of way.entries()) {
    app.xdotool("mousemove", Math.round(x), Math.round(y), "sleep", 0.05)
    if (index === 0) app.xdotool("mousedown", 1)
  }
  await ready()
  app.xdotool("sleep", 0.3, "mouseup", 1)
}

/** Waits until the page shows an element, such as the area that a drop would fill. */
const shows = (app: App, selector: string) =>
  until(`${selector} never showed`, async () => ({
    done: await app.run<boolean>("return !!document.querySelector(args[0])", selector),
    state: "",
  }))

/** Waits until the window of a detached tab can be dragged by it. */
async function otherShowsTab(app: App) {
  const other = await app.run<string>(`
    const { windows } = await __VOSTEL__.invoke("session_get_state")
    return Object.values(windows).find(({ id, tabIds }) => id && tabIds.length).id
  `)
  await app.turnTo(other)
  await shows(app, "[data-tab]")
  await app.turnTo(null)
}

/** Types with the real keyboard, wherever the focus is. */
function type(app: App, text: string) {
  app.xdotool("type", "--delay", 10, text)
  app.xdotool("key", "Return")
}

test("a tab keeps its terminal when it is detached, dropped back into the strip and split", async () => {
  await using server = await Sshd.start()
  await using app = await App.start({ size: "1900x1100", hasManager: true })
  await openTerminal(app, server)
  await app.strike([keys.control, keys.shift, "h"])
  await app.strike("127", keys.enter)
  await app.sees(/[$#]\s*$/)
  await app.strike("echo $((6 * 7)) things", [keys.enter])
  await app.sees("42 things")
  const last = (await tabs(app)).main![0]!
  await become(app, { main: [last, last] })

  const second = () =>
    app.run<Point>(`
      const { x, y } = document.querySelectorAll("[data-tab]")[1].getBoundingClientRect()
      return [screenX + x + 30, screenY + y + 18]
    `)
  const [x, y] = await second()
  await drag(app, [x, y], [x + 8, y], [x + 30, y - 60], [300, 50])
  await become(app, { other: [last], main: [last] })
  await otherShowsTab(app)

  // The other window has only one tab, so the whole window is dragged, with its tab under the pointer.
  await drag(app, [300, 50], [310, 50], [400, 100], [x, y - 20], [x, y], [x + 2, y])
  await become(app, { main: [last, last] })
  await app.sees("42 things")

  const [left, top] = await second()
  await drag(app, [left, top], [left + 8, top], [left + 300, top + 200], [left + 700, top + 300])
  await become(app, { main: [`${last}+`] })
  await app.sees("42 things")

  // Detach the tab and drop it into a pane, which must get the focus. Text typed before the new window is
  // visible must reach the tab.
  app.xdotool("key", "ctrl+shift+n")
  type(app, "place=dropped")
  await become(app, { other: [last], main: [last] })
  const shown = () =>
    app.run("return (await __VOSTEL__.invoke('get_window_at_position', { x: 300, y: 300 })).windowId")
  await until("the other window never showed", async () => ({ done: await shown(), state: "" }))
  await otherShowsTab(app)
  app.xdotool("sleep", 1.2, "mousemove", 300, 300, "click", 1)
  const [right, bottom] = await app.run<Point>("return [screenX + innerWidth, screenY + innerHeight]")
  const way: Point[] = [
    [120, 18],
    [130, 18],
    [right - 300, bottom - 300],
    [right - 290, bottom - 300],
  ]
  await dragUntil(app, way, async () => {
    await shows(app, ".drop-area")
    app.xdotool("sleep", 5) // longer than any other change of tab may take
  })
  type(app, "echo it was $place")
  await become(app, { main: [`${last}+`] })
  await app.sees("it was dropped")

  // Move the tab back as its window's menu does: the main window draws the tab before it gets the focus.
  await app.strike([keys.control, keys.shift, "n"])
  await become(app, { other: [last], main: [last] })
  app.xdotool("sleep", 0.7, "mousemove", 300, 300, "click", 1, "sleep", 0.3)
  await app.run(`
    const { windows } = await __VOSTEL__.invoke("session_get_state")
    const tabId = Object.values(windows).find(({ id }) => id).tabIds[0]
    await __VOSTEL__.invoke("session_move_tab", { tabId })
  `)
  await become(app, { other: [], main: [last, last] })
  await app.sees("it was dropped")
  await app.run("await __VOSTEL__.invoke('show_main_window')")
  await until("the main window never got the focus", async () => ({
    done: await app.run<boolean>("return document.hasFocus()"),
    state: "",
  }))
  app.xdotool("sleep", 0.3)
  type(app, "echo and $place again")
  await app.sees("and dropped again")
})

test("the Escape that ends the drag of a window isn't typed into its terminal", async () => {
  await using server = await Sshd.start()
  await using app = await App.start({ size: "1900x1100", hasManager: true })
  await openTerminal(app, server)
  await app.strike("clear; cat -v", [keys.enter])
  const [x, y] = await app.run<Point>(`
    const { x, y } = document.querySelector("[data-tab]").getBoundingClientRect()
    return [screenX + x + 30, screenY + y + 18]`)
  const way: Point[] = [
    [x, y],
    [x + 8, y],
    [x + 30, y - 60],
    [300, 50],
  ]
  await dragUntil(app, way, async () => {
    await become(app, { other: ["127.0.0.1"], main: [] })
    app.xdotool("sleep", 0.5, "keydown", "Escape", "sleep", 1, "keyup", "Escape") // long enough to repeat
  })
  await app.turnToOther()
  type(app, "typed")
  await app.sees(/typed\s+typed\s*$/)
  expect(await app.text()).not.toContain("^[")
})

test("a dragged tab goes to the window that the user sees, or gets one of its own", async () => {
  await using app = await App.start({ size: "1900x1100", hasManager: true })
  const env = { ...process.env, DISPLAY: app.display }
  const picture = spawn("display", ["-size", "300x300", "-title", "picture", "xc:red"], {
    env,
    stdio: "ignore",
  })
  onTestFinished(() => void picture.kill())
  const xdotool = (title: string, ...args: (string | number)[]) =>
    app.withWindow(`^${title}( –|$)`, ...args, "sleep", 0.5)
  /** Returns the tabs of each window, with the panes of split ones. */
  const windows = () =>
    app.run<string[]>(`
      const { windows, tabs } = await __VOSTEL__.invoke("session_get_state")
      const draw = (node) => node.kind === "leaf" ? tabs[node.tabId].title
        : "(" + draw(node.first) + (node.orientation === "row" ? "|" : "/") + draw(node.second) + ")"
      const title = (id) => (tabs[id].panes ? draw(tabs[id].panes.root) : tabs[id].title)
      return Object.values(windows).map(({ tabIds }) => tabIds.map(title).join(" ")).sort()
    `)
  const become = (...wanted: string[]) =>
    until(`the tabs never became ${wanted.join(", ")} but`, async () => {
      const state = (await windows()).join(", ")
      return { done: state === wanted.sort().join(", "), state }
    })
  const open = (windowId: string | null, title: string) =>
    app.run(
      `const config = { title: args[1], tabType: "welcome", status: "connected", metadata: {} }
       const { id } = await __VOSTEL__.invoke("session_create_tab", { windowId: args[0], config })
       await __VOSTEL__.invoke("session_set_active_tab", { windowId: args[0], tabId: id })`,
      windowId,
      title,
    )
  /** The way of the main window's first tab to a point. The window's corner is at (0, top). */
  const wayTo = (top: number, x: number, y: number): Point[] => [
    [90, top + 18],
    [110, top + 18],
    [130, top + 80],
    [x - 9, y - 9],
    [x, y],
    [x + 1, y],
  ]
  /** Returns the id of the window whose first tab has this title. */
  const windowOf = (title: string) =>
    app.run<string>(
      `const { windows, tabs } = await __VOSTEL__.invoke("session_get_state")
       return Object.values(windows).find(({ tabIds }) => tabs[tabIds[0]]?.title === args[0]).id`,
      title,
    )
  const windowShows = (id: string, selector: string) => async () => {
    await app.turnTo(id)
    await shows(app, selector)
    await app.turnTo(null)
  }

  await createVault(app)
  const wide = "W".repeat(20)
  for (const title of [wide, "e", "d", "c", "x", "b", "a"]) await open(null, title)
  for (const title of ["lower", "upper"]) {
    const id = await app.run<string>("return __VOSTEL__.invoke('session_create_window')")
    await open(id, title)
    await app.run("await __VOSTEL__.invoke('create_detached_window', { tabId: args[0] })", id)
  }
  const upper = await windowOf("upper")
  await xdotool("a", "windowsize", 800, 500, "windowmove", 0, 590)
  await xdotool("lower", "windowsize", 800, 500, "windowmove", 1000, 300, "windowraise")
  await xdotool("upper", "windowsize", 1000, 550, "windowmove", 800, 0, "windowraise")
  // Behind the only tab there. What the dragged one shows among the tabs is wider than them.
  const way: Point[] = [...wayTo(590, 888, 18), [1000, 18], [1001, 18]]
  await dragUntil(app, way, windowShows(upper, "[data-tab] + .ghost"))
  await become("e d c x b a", "lower", `upper ${wide}`)

  // The tabs of the lower window are there, too.
  await dragUntil(app, wayTo(590, 1010, 318), windowShows(upper, ".drop-area"))
  await become("d c x b a", `upper (e|${wide})`, "lower")

  await xdotool("picture", "windowmove", 1500, 600, "windowraise")
  await drag(app, ...wayTo(590, 1600, 760))
  await become(`upper (e|${wide})`, "c x b a", "d", "lower")

  for (const title of ["d", "picture", "lower"]) await xdotool(title, "set_desktop_for_window", 1)
  await drag(app, ...wayTo(590, 1600, 760))
  await become(`upper (e|${wide})`, "x b a", "c", "d", "lower")

  // The head of a pane follows the pointer within its tab.
  await drag(app, [820, 48], [840, 60], [1300, 540], [1300, 545], [1301, 545])
  await become(`upper (${wide}/e)`, "x b a", "c", "d", "lower")

  // A click that moves the pointer isn't a drag. This window's only tab lies over the main window.
  await xdotool("c", "windowmove", 100, 640, "windowraise")
  await drag(app, [180, 658], [186, 658], [188, 658], [189, 658])
  await become(`upper (${wide}/e)`, "x b a", "c", "d", "lower")

  // A tab doesn't go into panes beneath another window. The press has raised the main one.
  const upmost = windowShows(await windowOf("c"), ".drop-area")
  await dragUntil(app, wayTo(590, 200, 900), async () => {
    await xdotool("c", "windowraise")
    app.xdotool("mousemove", 203, 900)
    await upmost()
  })
  await become(`upper (${wide}/e)`, "b a", "(x|c)", "d", "lower")

  // From a maximized window, a tab gets a window with the size from before.
  await xdotool("a", "windowraise")
  app.xdotool("mousemove", 500, 608, "click", "--repeat", 2, 1)
  await until("the window was never maximized", async () => ({
    done: await app.run<boolean>("return innerWidth === screen.width"),
    state: "",
  }))
  await drag(app, ...wayTo(0, 950, 600))
  await become(`upper (${wide}/e)`, "a", "b", "(x|c)", "d", "lower")
  await app.turnTo(await windowOf("b"))
  expect(await app.run("return [innerWidth, innerHeight]")).toEqual([800, 500])

  // The whole window is visible, even if the tab was dropped near the edge of the screen.
  await app.turnTo(null)
  await drag(app, ...wayTo(0, 1880, 600))
  await become(`upper (${wide}/e)`, "", "a", "b", "(x|c)", "d", "lower")
  await app.turnTo(await windowOf("a"))
  await until("part of the window is off the screen:", async () => {
    const right = await app.run<number>("return screenX + innerWidth")
    return { done: right <= 1900, state: String(right) }
  })
})
