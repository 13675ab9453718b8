import { execFileSync } from "node:child_process"

import { expect, test } from "vitest"

import { App } from "./app"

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
