import { execFileSync } from "node:child_process"
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"

import { App, keys } from "./app"
import { Sshd } from "./sshd"
import { createVault, openTerminal } from "./vault"

test("the page can call the back end's commands and no others", async () => {
  await using app = await App.start()
  expect(await app.run("return __VOSTEL__.invoke('system_os_label')")).toContain("Debian")
  expect(await app.run("return Object.isFrozen(__VOSTEL_ENVIRONMENT__)")).toBe(true)
  const refused = app.run("return __VOSTEL__.invoke('format_disk')")
  await expect(refused).rejects.toThrow("Command format_disk not allowed by ACL")
})

test("pages are visible with the XIM input method", async () => {
  await using app = await App.start({ env: { GTK_IM_MODULE: "xim" } })
  const countColours = () =>
    Number(execFileSync("import", ["-display", app.display, "-window", "root", "-format", "%k", "info:-"]))
  await expect.poll(countColours, { timeout: 40_000, interval: 300 }).toBeGreaterThan(50)
})

test("Enter says why an address is invalid, also a while after it was typed", async () => {
  await using app = await App.start()
  await createVault(app)
  await app.strike("two words")
  await app.sees("Jump hosts")
  await new Promise((resolve) => setTimeout(resolve, 1000)) // until nothing is drawn anymore
  const picture = () =>
    execFileSync("import", ["-display", app.display, "-window", "root", "-format", "%#", "info:-"]).toString()
  const before = picture()
  await app.strike(keys.enter)
  await expect.poll(picture, { timeout: 10_000 }).not.toBe(before)
})

test("editing a host for another window's terminal reconnects that terminal and gives it the focus", async () => {
  await using server = await Sshd.start()
  await using app = await App.start({ size: "1500x900", hasManager: true })
  await openTerminal(app, server)
  await app.strike([keys.control, keys.shift, "n"])
  await app.turnToOther()
  await app.sees(/[$#]\s*$/)
  await server.stop({ cut: true })
  await app.press("Reconnect Enter")
  await app.press("Edit host")

  await server.serve()
  await app.turnTo(null)
  await app.press("Save")
  await app.turnToOther()
  await app.sees(/Connection failed at .*, reconnected/)
  app.xdotool("type", "echo $((6 * 7)) things\n")
  await app.sees("42 things")
})

test("keys typed before a click reach the pane that had the focus, even if its tab is detached", async () => {
  await using server = await Sshd.start()
  await using app = await App.start({ size: "1900x1100", hasManager: true })
  await openTerminal(app, server)
  await app.strike("cat", [keys.enter])
  const path = join(app.home, "notes")
  writeFileSync(path, "")
  const metadata = { localCurrentDirectory: path }
  const config = { title: "notes", tabType: "file-editor", status: "connected", metadata }
  await app.run("await __VOSTEL__.invoke('session_create_tab', { windowId: null, config: args[0] })", config)
  await app.press("notes")
  await app.sees("Line 1")
  const [terminal, editor] = await app.run<[number, number][]>(`
    return [...document.querySelectorAll("[data-tab]")].map((tab) => {
      const { x, y } = tab.getBoundingClientRect()
      return [screenX + x + 30, screenY + y + 18]
    })
  `)
  const type = (text: string) => app.xdotool("type", "--delay", 10, text)
  const click = (tab: [number, number]) => app.xdotool("mousemove", ...tab, "click", 1)
  // Keys wait until the page has processed the previous one; clicks don't. So keep the page busy.
  await app.run("setInterval(() => { for (const end = performance.now() + 50; performance.now() < end; ); })")

  type("for the editor")
  click(terminal!)
  await app.sees(/cat\s*$/)
  app.xdotool("sleep", 2)
  type("for the host")
  click(editor!)
  await app.sees(/1\s+for the editor\s+Line 1, column 15/)
  click(terminal!)
  await app.sees(/cat\s+for the host\s*$/)

  type(", and the same one")
  const [x, y] = terminal!
  app.xdotool("mousemove", x, y, "mousedown", 1)
  for (const [left, top] of [
    [x + 8, y],
    [x + 30, y - 60],
    [300, 50],
    [300, 52],
  ])
    app.xdotool("mousemove", left!, top!, "sleep", 0.03)
  app.xdotool("sleep", 0.3, "mouseup", 1)
  await app.sees(/1\s+for the editor\s+Line 1, column 15/)
  await app.turnToOther()
  await app.sees(/cat\s+for the host, and the same one\s*$/)
})

test("a new tab connects to the address typed in it, and its bell marks it while it's hidden", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  await app.strike([keys.control, keys.shift, "t"])
  await app.sees("New tab")
  await app.strike(`${server.user}@localhost:${server.port}`, keys.enter)
  await app.sees("Sign in with")
  await app.choose("Sign in with", "Key")
  await app.press("Connect")
  await app.sees(/localhost\s+×[^]*[$#]\s*$/)
  expect(await app.text()).not.toContain("New tab")

  await app.strike("sleep 2; printf '\\a'", keys.enter)
  await app.press("127.0.0.1")
  await app.sees(/localhost\s+bell/)
  await app.press("localhost")
  await app.sees(/localhost\s+×/)
})

test("keys that are held too long act once, and aren't typed into what they have opened", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  const hold = (key: string) => ["keydown", key, "sleep", 1, "keyup", key] // long enough to repeat
  app.xdotool("keydown", "ctrl", "keydown", "shift", ...hold("t"), "keyup", "shift", "keyup", "ctrl")
  await app.sees("just now")
  app.xdotool("sleep", 0.5, ...hold("Return"))
  await app.sees(/[$#]\s*$/)
  app.xdotool("type", "echo $((6 * 7)) things\n")
  await app.sees("42 things")
  expect((await app.text()).match(/^[$#]/gm)).toHaveLength(2)
  expect(await app.run("return document.querySelectorAll('[data-tab]').length")).toBe(2)

  // A key that has only brought back the focus goes on.
  await app.run("document.activeElement.blur()")
  app.xdotool(...hold("x"))
  await app.sees("xxx")
})

test("a menu closes on a second click, when a shortcut runs or when something else takes the keyboard", async () => {
  await using app = await App.start()
  await createVault(app)
  const hasMenu = () => app.run<boolean>("return !!document.querySelector('[role=menu]')")
  for (const leave of [
    () => app.strike([keys.control, ","]),
    () => app.strike([keys.control, "+"]),
    () => app.run("document.querySelector('[data-keyboard]').focus()"),
  ]) {
    await app.press("Menu")
    expect(await hasMenu()).toBe(true)
    await leave()
    await expect.poll(hasMenu).toBe(false)
  }

  const [x, y] = await app.run<[number, number]>(`
    const { x, y } = document.querySelector("[aria-label=Menu]").getBoundingClientRect()
    return [screenX + x + 9, screenY + y + 9]`)
  app.xdotool("mousemove", x, y, "click", 1)
  await expect.poll(hasMenu).toBe(true)
  app.xdotool("click", 1)
  await expect.poll(hasMenu).toBe(false)
})

test("the mouse wheel and a dragged tab scroll the tabs, and both ends say how many are hidden", async () => {
  await using app = await App.start({ size: "1280x800" })
  await createVault(app)
  const types = ["welcome", "sftp", ...Array<string>(18).fill("welcome")]
  const ids = await app.run<string[]>(
    `return Promise.all(args[0].map(async (tabType, index) => {
      const config = { title: "a host " + index, tabType, status: "error", metadata: { remoteHome: "/" } }
      return (await __VOSTEL__.invoke("session_create_tab", { config })).id
    }))`,
    types,
  )
  const show = (tabId: string) =>
    app.run("await __VOSTEL__.invoke('session_set_active_tab', { tabId: args[0] })", tabId)
  /** What the left and the right end say. */
  const ends = () =>
    app.run<string[]>(
      `return ["left", "right"].map((side) => document.querySelector(".hidden-tabs." + side + " button")?.title)`,
    )
  await show(ids.at(-1)!)
  await expect.poll(ends).toEqual([expect.stringMatching(/^\d+ more tabs, disconnected$/), null])
  const rename = (tabId: string, title: string) =>
    app.run(
      "await __VOSTEL__.invoke('session_update_tab', { tabId: args[0], updates: { title: args[1] } })",
      tabId,
      title,
    )
  await rename(ids.at(-1)!, "a host with a long name")
  await app.sees("a host with a long name")
  expect((await ends())[1]).toBe(null)

  app.xdotool("mousemove", 600, 18, "click", "--repeat", 40, 4)
  await expect.poll(ends).toEqual([null, expect.stringMatching(/^\d+ more tabs$/)])
  // News of a tab leave the strip where the user has scrolled it.
  await rename(ids[0]!, "new")
  await app.sees("new")
  expect((await ends())[0]).toBe(null)

  // A tab that is held at an end goes on to the last place there.
  const order = () =>
    app.run<string[]>("return (await __VOSTEL__.invoke('session_get_state')).windows.main.tabIds")
  const right = await app.run<number>("return document.querySelector('.strip').getBoundingClientRect().right")
  app.xdotool("mousemove", 100, 18, "mousedown", 1, "mousemove", 120, 18, "mousemove", right - 10, 18)
  await expect.poll(order, { timeout: 20_000 }).toEqual([...ids.slice(1), ids[0]])
  app.xdotool("mousemove", 10, 18)
  await expect.poll(order, { timeout: 20_000 }).toEqual(ids)
  app.xdotool("mouseup", 1)
})

test("a window that an error has emptied is drawn again, each time", async () => {
  await using app = await App.start()
  await createVault(app)
  for (let time = 0; time < 2; ++time) {
    // In one step: anything that is drawn in between would already empty the window.
    await app.run(`
      Map.prototype.values = () => { throw new Error("broken") }
      document.querySelector("nav [aria-current=false]").dispatchEvent(new MouseEvent("mousedown", { bubbles: true }))
    `)
    await app.sees("No hosts yet")
  }
})

test("changes in another window leave typed text alone, and what can't be done then says why", async () => {
  await using app = await App.start()
  await createVault(app)
  await app.type("Address", "root@web-1")
  await app.press("Save")
  await app.sees("root@web-1")
  await app.press("Keys")
  await app.press("New identity")
  await app.type("User", "mira")
  await app.press("Save")
  await app.sees(/identity\s+mira/)
  await app.press("New key")
  await app.choose("Source", "Generate an Ed25519 key")
  await app.press("Add")
  await app.sees("Public key")
  await app.type("Certificate", "not saved yet")
  const remove = (table: string) =>
    app.run(
      "await __VOSTEL__.invoke('cache_execute_sql', { sql: args[0], params: [], method: 'run' })",
      `DELETE FROM cache_encrypted_${table}`,
    )
  await remove("identity")
  await app.run(
    "await __VOSTEL__.invoke('event.emit', { event: 'entries-changed', payload: { by: 'another' } })",
  )
  await app.sees("No identities yet")
  expect(await app.run("return document.querySelector('.panel textarea:not([readonly])').value")).toBe(
    "not saved yet",
  )

  await remove("host")
  await app.press("Hosts")
  await app.run(
    "document.querySelector('[role=option]').dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))",
  )
  await app.press("Duplicate")
  await app.sees(/“Duplicate” failed\s+This item no longer exists\./)
})
