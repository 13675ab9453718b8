import { execFileSync, spawn } from "node:child_process"
import { expect, test } from "vitest"

import { App, keys } from "./app"
import { Sshd } from "./sshd"
import { connect, createVault } from "./vault"

test("the page reaches the back end, and only its commands", async () => {
  await using app = await App.start()
  expect(await app.run("return __VOSTEL__.invoke('system_os_label')")).toContain("Debian")
  expect(await app.run("return Object.isFrozen(__VOSTEL_ENVIRONMENT__)")).toBe(true)
  const refused = app.run("return __VOSTEL__.invoke('format_disk')")
  await expect(refused).rejects.toThrow("Command format_disk not allowed by ACL")
})

test("a page can be seen also where text is composed in the oldest way", async () => {
  await using app = await App.start({ env: { GTK_IM_MODULE: "xim" } })
  const countColours = () =>
    Number(execFileSync("import", ["-display", app.display, "-window", "root", "-format", "%k", "info:-"]))
  await expect.poll(countColours, { timeout: 10_000, interval: 300 }).toBeGreaterThan(50)
})

test("a host that is edited for a terminal in another window connects there, and the keyboard is there too", async () => {
  await using server = await Sshd.start()
  await using app = await App.start({ size: "1500x900" })
  const manager = spawn("openbox", { env: { ...process.env, DISPLAY: app.display }, stdio: "ignore" })
  try {
    await createVault(app)
    await connect(app, server)
    await app.strike([keys.control, keys.shift, "n"])
    const other = await app.run<string>(`
      for (;;) {
        const { windows } = await __VOSTEL__.invoke("session_get_state")
        const other = Object.values(windows).find(({ id, tabIds }) => id && tabIds.length)
        if (other) return other.id
      }
    `)
    await app.turnTo(other)
    await app.sees(/[$#]\s*$/)
    await server.stop({ cut: true })
    await app.press("Reconnect Enter")
    await app.press("Edit host")

    await server.serve()
    await app.turnTo(null)
    await app.press("Save")
    await app.turnTo(other)
    await app.sees(/Connection failed at .*, reconnected/)
    app.xdotool("type", "echo $((6 * 7)) things\n")
    await app.sees("42 things")
  } finally {
    manager.kill()
  }
})
