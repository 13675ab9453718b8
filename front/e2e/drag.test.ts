import { spawn } from "node:child_process"
import { test } from "vitest"

import { App, keys } from "./app"
import { Sshd } from "./sshd"
import { connect, createVault } from "./vault"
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
 */
async function drag(app: App, ...way: Point[]) {
  app.xdotool("sleep", 0.7)
  for (const [index, [x, y]] of way.entries()) {
    app.xdotool("mousemove", Math.round(x), Math.round(y), "sleep", 0.05)
    if (index === 0) app.xdotool("mousedown", 1)
  }
  app.xdotool("sleep", 0.3, "mouseup", 1)
}

/** Types with the real keyboard, wherever the focus is. */
function type(app: App, text: string) {
  app.xdotool("type", "--delay", 10, text)
  app.xdotool("key", "Return")
}

test("a tab keeps its terminal when it is detached, dropped back into the strip and split", async () => {
  await using server = await Sshd.start()
  await using app = await App.start({ size: "1900x1100" })
  const manager = spawn("openbox", { env: { ...process.env, DISPLAY: app.display }, stdio: "ignore" })
  try {
    await createVault(app)
    await connect(app, server)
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
    app.xdotool("sleep", 1.2, "mousemove", 300, 300, "click", 1)
    const [right, bottom] = await app.run<Point>("return [screenX + innerWidth, screenY + innerHeight]")
    await drag(app, [120, 18], [130, 18], [right - 300, bottom - 300], [right - 290, bottom - 300])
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
    app.xdotool("sleep", 0.3)
    type(app, "echo and $place again")
    await app.sees("and dropped again")
  } finally {
    manager.kill()
  }
})
